import { type EnvironmentInjector, type Type, createComponent } from '@angular/core';
import { findLinks } from '@base/text/linkify';
import { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { ChatInputComponent } from '../composer/chat-input.component';
import { createEditor } from '../composer/quill';
import { ChatScrollerComponent } from './list/chat-scroller.component';

type Step = (injector: EnvironmentInjector) => void;

/**
 * A component takes several times as long when it is first created: its code is compiled and its styles are read then.
 * These steps create what every chat shows, and let go of it at once. It never joins the page and knows no chat, so
 * nothing is requested, read, announced or focused.
 */
export const rehearsal: readonly Step[] = [
  (injector) => create(injector, ChatInputComponent),
  (injector) =>
    create(injector, ChatScrollerComponent, { messages: [messageOf(1, false), messageOf(2, true)] }),
  () => createEditor(document.createElement('div'), { placeholder: '', onEnter: () => false }),
  () => findLinks('https://a.example'),
];

function create<T>(injector: EnvironmentInjector, type: Type<T>, inputs: Record<string, unknown> = {}): void {
  const component = createComponent(type, { environmentInjector: injector });
  for (const [name, value] of Object.entries(inputs)) component.setInput(name, value);
  component.changeDetectorRef.detectChanges();
  component.destroy();
}

function messageOf(id: number, ownMessage: boolean): Message {
  const time = new Date();
  const details = { id, ownMessage, time, microTime: time.getTime(), decrypted: true, text: 'text' };
  return Object.assign(new Message(), details, { sender: new User() });
}
