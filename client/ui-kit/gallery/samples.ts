/*
 * Builds the people and chats that the gallery sections share. A few colour values become a drawn
 * face, the face becomes the image of a user, and the finished lists are made once when the module
 * loads. Importers get the same objects, so a change made in one section shows in the others.
 */
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { User } from '@core/models/people/user';

/** A round face, drawn from three colours: ground, skin and hair, shirt. */
function face(ground: string, skin: string, hair: string, shirt: string): string {
  // SVG paints in document order: the hair goes down first, the shirt, neck and face cover parts
  // of it, and the fringe comes last to lie over the forehead.
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><rect width="40" height="40" fill="${ground}"/><ellipse cx="20" cy="15.500" rx="8.600" ry="8.400" fill="${hair}"/><path d="M4.500 41c.4-8.300 6.300-12 15.500-12s15.100 3.700 15.500 12z" fill="${shirt}"/><path d="M16.700 23.500h6.600v5.300c0 1.700-1.500 2.900-3.300 2.900s-3.300-1.200-3.300-2.900z" fill="${skin}"/><ellipse cx="20" cy="18.600" rx="6.900" ry="8.100" fill="${skin}"/><path d="M12.600 17C13 11.400 15.600 9 20 9s7 2.400 7.400 8c-1.900-1.800-4-3.700-7.400-3.700S14.500 15.200 12.600 17z" fill="${hair}"/></svg>`;
  // btoa accepts only characters up to code 255, so the colours put into the drawing have to stay
  // within that range.
  return `data:image/svg+xml;base64,${btoa(drawing)}`;
}

/**
 * The colours take their type from the parameters of face, so their number and order follow its
 * signature.
 */
const people: [name: string, online: boolean, ...colours: Parameters<typeof face>][] = [
  ['Mara Lindqvist', true, '#cfe3da', '#efc3a2', '#4a2c22', '#2c6e63'],
  ['Yusuf Adelmann', true, '#dde3c8', '#b67a56', '#1f1a19', '#5a6a3a'],
  ['Petra Szolnay', false, '#ecd9d2', '#f0c6a8', '#d8a34c', '#8f5a4a'],
  ['Nadia Brenwick', true, '#c9dde4', '#d8a07a', '#2f6c7c', '#24525f'],
  ['Jonas Hallerfeld', false, '#dcd7e8', '#efc3a2', '#8f9097', '#5f5884'],
  ['Tobias Ferrenbach', false, '#d3dbea', '#f0c5a3', '#a8713c', '#40507a'],
];

/**
 * Twelve users come from six people by wrapping around: index 7 gives id 8 and the person at 7 % 6
 * = 1. Names and faces therefore repeat, while ids run from 1 to 12 without repeats.
 */
export const sampleUsers: User[] = Array.from({ length: 12 }, (_, index) => {
  const [name, online, ...colours] = people[index % people.length];
  return Object.assign(new User(), { id: index + 1, name, online, image: face(...colours) });
});

/**
 * The values are spread last, so an id or name among them would win over the arguments.
 */
const chat = (id: number, name: string, values: Partial<Chat>) =>
  Object.assign(new Chat(), { id, name, ...values });

/**
 * The channel and the contact group have the same type; the groupId is what sets them apart here.
 */
export const sampleChats = {
  channel: chat(1, 'control-room', { type: ChatTypeEnum.Channel }),
  contactGroup: chat(2, 'works council', { type: ChatTypeEnum.Channel, groupId: 4 }),
  group: chat(3, 'Ilse, Jonas', { type: ChatTypeEnum.Conversation, userCount: 3 }),
};
