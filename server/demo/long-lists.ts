/*
 * Adds one oversized example each of a survey, a broadcast list, an event, a folder tree and a
 * group to the first company. The people come from the front of one staff list, so the same
 * persons are invited, listed and grouped. They must have joined the company beforehand, because
 * the group is entered in their memberships. The rows go straight into the tables, already
 * answered or accepted where that is wanted.
 */
import dayjs from 'dayjs';
import { createRole } from '../company/create';
import { membershipOf } from '../company/tables';
import { spaceOf } from '../files/tables';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { voteId } from '../surveys/tables';

/** What each is called. */
export const LONG_LISTS = {
  survey: 'Summer party',
  broadcast: 'All stations',
  event: 'Safety briefing',
  folder: 'Archive',
  group: 'Everybody on shift',
} as const;

/** Far from the demo's own events. */
export const EVENT_DAY = '2040-03-05';

const DAY = 24 * 3600;
const PEOPLE = 5000;
const INVITED = 2000;
const FOLDERS = 2000;
const FILES = 20_000;
/** A page of the file table shows this many. */
const TOP_FOLDERS = 75;

/** What grows with the organisation, although a screen shows a few rows of it. All but the broadcast list is the owner's. */
export function addLongLists(state: State, ownerId: number, senderId: number, staff: number[]): void {
  const [{ id: company_id }] = state.companies.all();
  addSurvey(state, company_id, ownerId, staff.slice(0, PEOPLE));
  // Not every member may write to lists.
  const sender = membershipOf(state, senderId, company_id)!;
  const role = createRole(state, company_id, 'Dispatcher', ['create_broadcast_messages']);
  // The new role is appended to those the sender holds; writing it alone would take away their
  // other roles.
  state.memberships.update(sender, { role_ids: [...sender.role_ids, role.id] });
  state.broadcastLists.add({
    user_id: senderId,
    name: LONG_LISTS.broadcast,
    member_ids: staff.slice(0, PEOPLE),
    created: unixNow() - DAY,
    last_action: unixNow() - DAY,
  });
  addEvent(state, company_id, ownerId, staff.slice(0, INVITED));
  addFiles(state, ownerId);
  const group = state.groups.add({ company_id, name: LONG_LISTS.group, description: '' });
  // Each of the staff has joined one company, so the first membership is the right one. The group
  // is added to the list because they already belong to a region.
  for (const user_id of staff.slice(0, PEOPLE)) {
    const membership = state.membershipsByUser.first(user_id)!;
    state.memberships.update(membership, { group_ids: [...membership.group_ids, group.id] });
  }
}

function addSurvey(state: State, company_id: number, creator_id: number, people: number[]): void {
  // One time serves for creation, change, publication and votes, so the survey counts as published
  // from the start and no vote comes before it.
  const created = unixNow() - DAY;
  const poll = state.polls.add({
    company_id,
    creator_id,
    name: LONG_LISTS.survey,
    description: '',
    privacy_type: 'open',
    start_time: null,
    end_time: null,
    created,
    modified: created,
    published_at: created,
    invite_to: 'users',
    invite_ids: [creator_id, ...people],
    watcher_ids: [creator_id],
    archiver_ids: [],
  });
  // entries() supplies the position, 0 and 1, which is stored with the question.
  for (const [position, name] of ['Which day?', 'Which place?'].entries()) {
    const question = { poll_id: poll.id, name, type: 'text' as const, answer_limit: 1, position, created };
    const { id: question_id } = state.pollQuestions.add(question);
    // The ids are collected in the order of the answers, so that the votes below can choose one by
    // its index.
    const answers = ['The first', 'The second', 'The third'].map(
      (answer_text, at) =>
        state.pollAnswers.add({
          question_id,
          answer_text,
          allday: false,
          start_time: null,
          end_time: null,
          answer_limit: null,
          position: at,
          created,
        }).id,
    );
    // Votes go round the three answers: with 5000 people the first two get 1667 each and the third
    // 1666. The creator is invited too but casts no vote. Both questions together make 10,000
    // votes.
    people.forEach((user_id, at) =>
      state.pollVotes.put({
        id: voteId(question_id, user_id),
        poll_id: poll.id,
        question_id,
        user_id,
        answer_ids: [answers[at % answers.length]],
        time: created,
      }),
    );
  }
}

function addEvent(state: State, company_id: number, creator_id: number, people: number[]): void {
  // Nine o'clock in the time zone of the running process, since dayjs reads a date without a zone
  // as local time.
  const start = dayjs(EVENT_DAY).hour(9);
  const { id: event_id } = state.events.add({
    type: 'personal',
    name: LONG_LISTS.event,
    company_id,
    channel_ids: [],
    creator_id,
    modifier_id: null,
    last_modified: unixNow(),
    location: '',
    description: '',
    start: start.unix(),
    end: start.add(1, 'hour').unix(),
    allday: false,
    repeat: 'none',
    repeat_end: null,
    created_dst: false,
    no_notification: false,
  });
  const created = unixNow() - DAY;
  // Every third person, beginning with the first, has not answered: of 2000 invitations 667 stay
  // open and 1333 are accepted. Status and time of response follow the same test, so an open
  // invitation has no response time.
  for (const [at, user_id] of people.entries())
    state.eventInvites.add({
      event_id,
      user_id,
      created,
      responded: at % 3 ? created : null,
      status: at % 3 ? 'accepted' : 'open',
    });
}

function addFiles(state: State, owner_id: number): void {
  const space = spaceOf('personal', owner_id);
  const uploaded = unixNow() - DAY;
  const folders: number[] = [];
  for (let number = 1; number <= FOLDERS; number++) {
    // A parent of 0 puts the folder at the top of the storage. The later ones go into a folder
    // that exists already, because the remainder is smaller than the number of folders made so
    // far.
    const parent_id = number <= TOP_FOLDERS ? 0 : folders[(number * 31) % folders.length];
    const name = `${LONG_LISTS.folder} ${number}`;
    folders.push(state.folders.add({ name, space, parent_id, creator: owner_id, created: uploaded }).id);
  }
  // The files are dealt out evenly, ten to each of the 2000 folders. File 1 goes to the second
  // folder, "Archive 2", and file 2000 to the first. Sizes rise by one byte from file to file, so
  // sorting by size gives a definite order.
  for (let number = 1; number <= FILES; number++)
    state.files.add({
      name: `Protocol ${number}.txt`,
      ext: 'txt',
      mime: 'text/plain',
      space,
      folder_id: folders[number % folders.length],
      owner_id,
      size_byte: 1000 + number,
      uploaded,
      last_download: null,
      times_downloaded: 0,
      md5: '',
      dimensions: null,
      encrypted: false,
      e2e_iv: null,
    });
}
