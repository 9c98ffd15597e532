import { TestBed } from '@angular/core/testing';
import { provideRouter } from '@angular/router';
import { MessageService } from '@api/messages/message.service';
import { Chat, ChatMembership, ChatTypeEnum } from '@core/models/chats/chat';
import { CloudFile } from '@core/models/files/cloud-file';
import { GeoLocation, Message, MessageTypeEnum } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';
import { OnDoubleClickEnum } from '@core/session/ui-settings';
import { Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject, Subject } from 'rxjs';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { MessageActionsService } from '../actions/message-actions.service';
import { MessageDeletionService } from '../actions/message-deletion.service';
import { MessageFilesService } from '../actions/message-files.service';
import { MessageSelectionService } from '../actions/message-selection.service';
import { MessageTranslationService } from '../actions/message-translation.service';
import { LinkPreviewService } from '../links/link-preview.service';
import { ParserService } from '../text/parser.service';
import { StickerService } from '../../stickers/sticker.service';
import { ChatMessageComponent } from './chat-message.component';
import { MessageCopyService } from './message-copy.service';

const ada = Object.assign(new User(), { id: 7, firstName: 'Ada', lastName: 'Berg' });
const message = (more: Partial<Message>): Message =>
  Object.assign(
    new Message(),
    { id: 1, hash: 'h1', text: 'Hello', decrypted: true, time: new Date(), sender: ada },
    more,
  );
const chat = (type: ChatTypeEnum, userCount: number, more: Partial<Chat> = {}) =>
  Object.assign(new Chat(), { id: 3, type, userCount, ...more });

describe('ChatMessageComponent', () => {
  const fetched = new Subject<Message | null>();
  const actions = { like: vi.fn(), unlike: vi.fn(), openLikesList: vi.fn() };
  const settings = { can_delete_messages: true, channelmanager_can_delete_messages: true };
  const company = { settings, hasMarketplaceTool: () => true };
  const session = {
    userInfo: Object.assign(new User(), { settings }),
    userLanguage$: new BehaviorSubject('en'),
    onMsgDoubleClick: OnDoubleClickEnum.Like,
  };

  beforeEach(() => {
    TestBed.configureTestingModule({
      providers: [
        provideTranslateService(),
        provideRouter([]),
        { provide: MessageService, useValue: { hash: () => fetched } },
        { provide: MessageCopyService, useValue: {} },
        { provide: LinkPreviewService, useValue: { isLinkPreviewAllowedAndTurnedOn: () => true } },
        { provide: MessageActionsService, useValue: actions },
        { provide: MessageFilesService, useValue: {} },
        { provide: MessageDeletionService, useValue: {} },
        {
          provide: MessageSelectionService,
          useValue: { showsReactions: true, selectMode: () => false, isSelected: () => false },
        },
        { provide: MessageTranslationService, useValue: { isTranslating: () => false } },
        { provide: Store, useValue: { selectSignal: () => () => company } },
        { provide: TolvarinService, useValue: session },
        { provide: ParserService, useValue: {} },
      ],
    });
  });

  async function show(shown: Message, inputs: Record<string, unknown> = {}) {
    const fixture = TestBed.createComponent(ChatMessageComponent);
    const all = { message: shown, chat: chat(ChatTypeEnum.Conversation, 2), ...inputs };
    for (const [name, value] of Object.entries(all)) fixture.componentRef.setInput(name, value);
    fixture.autoDetectChanges();
    await fixture.whenStable();
    const element = fixture.nativeElement as HTMLElement;
    const text = (selector: string) =>
      [...element.querySelectorAll(selector)].map((one) =>
        one.textContent!.trim().replace('dashboard.chats.chat.', ''),
      );
    return { fixture, element, text, menu: () => element.querySelector<HTMLElement>('.more') };
  }

  it.each([
    ['a deleted message', { deleted: true, text: '' }, ['deletedMessage']],
    [
      'one deleted by the manager',
      { deleted: true, deletedByManager: true, text: '' },
      ['deletedMessageByManager'],
    ],
    ['one that stayed closed', { decrypted: false, text: 'cafe01' }, ['encryptedContent']],
    ['one that lost its content', { text: '' }, ['deletedFile']],
    [
      'a place that stayed closed',
      {
        type: MessageTypeEnum.Location,
        text: '',
        location: Object.assign(new GeoLocation(), { encrypted: true }),
      },
      ['encryptedContent'],
    ],
  ])('shows %s as a notice, without its text and without a menu', async (_name, more, notices) => {
    const { text, menu } = await show(message(more));
    expect(text('.text')).toEqual(notices);
    expect(menu()).toBeNull();
  });

  it('shows what needs no key beside a caption or place that stayed closed', async () => {
    const file = Object.assign(new CloudFile(), { name: 'plan.pdf', ext: 'pdf' });
    const { text } = await show(message({ decrypted: false, text: 'cafe01', files: [file] }));
    expect(text('.text, app-chat-message-file .cut')).toEqual(['plan.pdf', 'encryptedContent']);

    const location = Object.assign(new GeoLocation(), {
      encrypted: true,
      liveUntil: Date.now() / 1000 + 60,
    });
    const live = { type: MessageTypeEnum.LiveLocation, ownMessage: true, text: '', location };
    const { element } = await show(message(live));
    expect(element.querySelector('app-message-location app-icon-button')).not.toBeNull();
    expect(element.querySelector('app-mapbox')).toBeNull();
  });

  it.each([
    ['<img src=x> & "more"\nlines', []],
    ['see https://norrvik.example/plan', ['A']],
    ['well done 👍', ['IMG']],
  ])('makes elements only of the links and emoji in %j', async (words, tags) => {
    const shown = (await show(message({ text: words }))).element.querySelector('.message-text')!;
    expect([...shown.children].map(({ tagName }) => tagName)).toEqual(tags);
    expect(shown.textContent).toBe(words.replace('👍', ''));
  });

  it.each(['مرحبا يا صديقي\nHello', 'Hello my friend\nمرحبا', 'Hello\nfriend', '1. مرحبا'])(
    'keeps the time clear of the words in %j',
    async (words) => {
      const { element } = await show(message({ text: words }));
      const text = element.querySelector<HTMLElement>('.message-text')!;
      text.style.cssText = 'white-space: pre-wrap; unicode-bidi: plaintext';
      const range = document.createRange();
      range.selectNodeContents(text);
      const time = element.querySelector('time')!.getBoundingClientRect();
      const covered = [...range.getClientRects()].filter(
        ({ left, right, top, bottom }) =>
          left < time.right && right > time.left && top < time.bottom && bottom > time.top,
      );
      expect(covered).toEqual([]);
    },
  );

  it('names in one line what it cannot show yet', async () => {
    vi.spyOn(StickerService.prototype, 'isStickerAvailable').mockReturnValue(undefined);
    const file = Object.assign(new CloudFile(), { name: 'Plan <b>.pdf', ext: 'pdf' });
    const rows = [
      [message({ files: [file] }), ['Plan <b>.pdf'], ['Hello']],
      [message({ type: MessageTypeEnum.Sticker, text: 'sticker-7' }), ['chatAnswer.sticker'], []],
      [
        message({ type: MessageTypeEnum.Location, text: '', location: new GeoLocation() }),
        ['chatAnswer.location'],
        [],
      ],
    ] as const;
    for (const [shown, lines, words] of rows) {
      const { text } = await show(shown);
      expect([text('.line, app-chat-message-file .cut'), text('.text')]).toEqual([lines, words]);
    }
  });

  it('names the sender in groups and channels, once a group of messages', async () => {
    const names = async (inputs: Record<string, unknown>, more = {}) =>
      (await show(message(more), inputs)).text('.sender');
    expect(await names({})).toEqual([]);
    expect(await names({ chat: chat(ChatTypeEnum.Conversation, 3) })).toEqual(['Ada Berg']);
    const members = [ada, new User()];
    expect(await names({ chat: chat(ChatTypeEnum.Conversation, 2, { members }) })).toEqual(['Ada Berg']);
    expect(await names({ chat: chat(ChatTypeEnum.Channel, 2) })).toEqual(['Ada Berg']);
    expect(await names({ chat: chat(ChatTypeEnum.Channel, 2), belongsTogether: true })).toEqual([]);
    expect(await names({ chat: chat(ChatTypeEnum.Channel, 2) }, { ownMessage: true })).toEqual([]);
  });

  it('tells how an own message fares, and offers another try after a failure', async () => {
    const mark = async (more: Partial<Message>, inputs = {}) => {
      const { element } = await show(message({ ownMessage: true, ...more }), inputs);
      return [...element.querySelectorAll('.meta [data-icon]')].map((icon) => icon.getAttribute('data-icon'));
    };
    expect(await mark({ newMessage: true, id: 0 })).toEqual(['moreHorizontal']);
    expect(await mark({})).toEqual(['done']);
    expect(await mark({ seenByOthers: true })).toEqual(['doneAll']);
    expect(await mark({ seenByOthers: true }, { chat: null })).toEqual([]);

    const failed = message({ ownMessage: true, newMessage: true, sendingError: true, id: 0 });
    const { fixture, element } = await show(failed);
    const resent = vi.fn();
    fixture.componentInstance.onResend.subscribe(resent);
    element.querySelector<HTMLElement>('.resend')!.click();
    expect(resent).toHaveBeenCalledWith(failed);

    const { element: lost } = await show(message({ ...failed, text: '', lostFiles: ['plan.pdf'] }));
    expect(lost.textContent).toContain('chat.lostFile');
    expect(lost.querySelector('.resend'), 'There is nothing left to send').toBeNull();
  });

  it('keeps what only screen readers tell out of a copy of several messages', async () => {
    const { element, text } = await show(message({ ownMessage: true, seenByOthers: true }));
    getSelection()!.selectAllChildren(element);
    const copied = String(getSelection());
    expect(copied).toContain(text('time')[0]);
    expect(copied).not.toContain(text('.visually-hidden')[0]);
  });

  it('keeps room for a quote that is on its way, and follows its changes', async () => {
    const answer = message({ id: 2, hash: 'h2', replyTo: { messageHash: 'h1', messageId: 1 } });
    const { element, fixture } = await show(answer);
    expect(element.querySelector('.awaited-quote')).not.toBeNull();
    fetched.next(message({ text: 'The question' }));
    await fixture.whenStable();
    expect(element.querySelector('app-chat-answer-preview')!.textContent).toContain('The question');
  });

  it('names a quoted live location by its own text', async () => {
    const { element, fixture } = await show(
      message({ id: 2, hash: 'h2', replyTo: { messageHash: 'h1', messageId: 1 } }),
    );
    fetched.next(message({ type: MessageTypeEnum.LiveLocation, text: '' }));
    await fixture.whenStable();
    expect(element.querySelector('app-chat-answer-preview')!.textContent).toContain(
      'chatAnswer.livelocation',
    );
  });

  const direct = chat(ChatTypeEnum.Conversation, 2);
  const channel = (membership: Partial<ChatMembership>) =>
    chat(ChatTypeEnum.Channel, 5, { membership: Object.assign(new ChatMembership(), membership) });
  const own = { ownMessage: true };

  it.each<[string, Partial<Message>, Record<string, unknown>, string]>([
    ["another's message", {}, {}, 'like answer flag info translate shareMsg copyText'],
    [
      'an own one, liked, bookmarked and translated',
      { ...own, liked: true, flagged: true, translated: true, translatedText: 'Hallo' },
      {},
      'unlike answer unflag info original.text delete shareMsg copyText',
    ],
    ['one on its way', { ...own, id: 0 }, {}, 'info copyText'],
    ['one that failed', { ...own, id: 0, sendingError: true }, {}, 'info delete copyText'],
    [
      'a reader of a channel',
      {},
      { chat: channel({ isMember: true }) },
      'like flag info translate shareMsg copyText',
    ],
    [
      "a webhook's, for the manager",
      { webhook: { id: 1, name: 'Build' } },
      { chat: channel({ isMember: true, canWrite: true, mayManage: true }) },
      'like answer flag info translate delete copyText',
    ],
    ['a live location', { type: MessageTypeEnum.LiveLocation, text: '' }, {}, 'like answer flag info'],
    ['a broadcast', { ...own, broadcast: true, flagged: true }, { chat: null }, 'info translate copyText'],
  ])('offers the right menu: %s', async (_name, more, inputs, entries) => {
    (await show(message(more), { chat: direct, ...inputs })).menu()!.click();
    const offered = [...document.querySelectorAll('[role=menuitem]')].map(({ textContent }) =>
      textContent.trim().replace('dashboard.chats.chat.context.', ''),
    );
    expect(offered.join(' ')).toBe(entries);
  });

  it('does on a double click what the user has set, except on a control', async () => {
    const doubleClick = async (more: Partial<Message>, selector = 'app-message-bubble') => {
      const { element, fixture } = await show(message(more));
      const done: string[] = [];
      fixture.componentInstance.onAnswer.subscribe(() => done.push('answer'));
      for (const name of ['like', 'unlike'] as const) actions[name].mockImplementation(() => done.push(name));
      for (let clicks = 0; clicks < 3; clicks++) element.querySelector<HTMLElement>(selector)!.click();
      return done;
    };
    session.onMsgDoubleClick = OnDoubleClickEnum.Like;
    expect(await doubleClick({})).toEqual(['like']);
    expect(await doubleClick({ liked: true })).toEqual(['unlike']);
    expect(await doubleClick({ deleted: true })).toEqual([]);
    expect(await doubleClick({ likes: 2 }, '.likes')).toEqual([]);
    session.onMsgDoubleClick = OnDoubleClickEnum.Answer;
    expect(await doubleClick({})).toEqual(['answer']);
    session.onMsgDoubleClick = OnDoubleClickEnum.Nothing;
    expect(await doubleClick({})).toEqual([]);
  });
});
