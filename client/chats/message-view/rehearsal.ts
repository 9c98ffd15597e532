import { type EnvironmentInjector, type Type, createComponent } from '@angular/core';
import { findLinks } from '@base/text/linkify';
import { Chat } from '@core/models/chats/chat';
import { Message, MessageTextStyle } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { ChatInputComponent } from '../composer/chat-input.component';
import { createEditor } from '../composer/quill';
import { ChatScrollerComponent } from './list/chat-scroller.component';

type Step = (injector: EnvironmentInjector) => void;
export type Rehearsal = Step[];

/** After so many, most of what draws a message runs compiled. */
const ROUNDS = 10;
const MESSAGES = 4;
/** For its colours, the worker fetches a file of its own. */
const CODE = '```json\n{ "text": 1 }\n```';

/**
 * A component takes several times as long when it is first created: its code is compiled and its styles are read then.
 * These steps create what every chat shows, and let go of it at once. It never joins the page, and its chat is empty,
 * so nothing is requested, read, announced or focused.
 */
export const rehearsal = (): Rehearsal => [
  (injector) => create(injector, ChatInputComponent),
  ...Array.from({ length: ROUNDS }, (_, round): Step => (injector) => {
    const messages = Array.from({ length: MESSAGES }, (_, at) => messageOf(round * MESSAGES + at + 1));
    create(injector, ChatScrollerComponent, { chat: new Chat(), messages });
  }),
  () => createEditor(document.createElement('div'), { placeholder: '', onEnter: () => false }),
  () => findLinks('https://a.example'),
];

function create<T>(injector: EnvironmentInjector, type: Type<T>, inputs: Record<string, unknown> = {}): void {
  const component = createComponent(type, { environmentInjector: injector });
  for (const [name, value] of Object.entries(inputs)) component.setInput(name, value);
  component.changeDetectorRef.detectChanges();
  component.destroy();
}

/** Every other one is the user's own, and every fourth is formatted, each in words that no worker has parsed yet. */
function messageOf(id: number): Message {
  const time = new Date();
  const isFormatted = id % 4 === 0;
  return Object.assign(new Message(), {
    id,
    ownMessage: id % 2 === 1,
    time,
    microTime: time.getTime(),
    decrypted: true,
    text: isFormatted ? `**text** ${id}\n${CODE}` : 'text',
    metaInfo: isFormatted ? { v: 1, style: MessageTextStyle.Markdown } : null,
    sender: new User(),
  });
}
