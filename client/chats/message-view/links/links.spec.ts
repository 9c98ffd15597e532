/*
 * Drives ComposerLinkCardComponent with a faked link request and fake timers, so that each test
 * decides when typing pauses and when an answer arrives. LinkCardComponent is also rendered on its
 * own to check which addresses become links.
 */
import { TestBed } from '@angular/core/testing';
import { LinkPreview } from '@core/models/chats/message';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SendMessageService } from '@messaging/sending/send-message.service';
import { provideTranslateService } from '@ngx-translate/core';
import { Subject } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { ComposerLinkCardComponent } from './composer-link-card.component';
import { LinkCardComponent } from './link-card.component';

/**
 * The title repeats the address, so the text of the card tells which link is shown.
 */
const preview = (url: string) => new LinkPreview().deserialize({ url, title: url });

function setUp(showLinkPreview = true) {
  const asked: { url: string; answer$: Subject<unknown[]> }[] = [];
  // push returns the new length, so one less is the index of the entry just added. Its subject
  // stays silent until the test answers.
  const findUrls = (url: string) => asked[asked.push({ url, answer$: new Subject() }) - 1].answer$;
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: SendMessageService, useValue: { findUrls } },
      {
        provide: TolvarinService,
        useValue: { showLinkPreview, userInfo: { settings: { link_preview: true } } },
      },
    ],
  });
  // Has to come before the component starts its typing timer, which would otherwise run on real
  // time.
  vi.useFakeTimers();
  const fixture = TestBed.createComponent(ComposerLinkCardComponent);
  const shownAfter = async (milliseconds: number) => {
    // The async variant also lets pending promises settle, so an answer has reached the component
    // before it is rendered.
    await vi.advanceTimersByTimeAsync(milliseconds);
    fixture.detectChanges();
    return (fixture.nativeElement as HTMLElement).querySelector('b')?.textContent;
  };
  const write = (text: string, pause = 500) => {
    fixture.componentRef.setInput('content', JSON.stringify({ ops: [{ insert: `${text}\n` }] }));
    fixture.detectChanges();
    return shownAfter(pause);
  };
  return { asked, write, shownAfter };
}

afterEach(() => vi.useRealTimers());

it('previews the first web link once typing pauses, and never a link that has left the text', async () => {
  const { asked, write, shownAfter } = setUp();
  // 300 ms is shorter than the pause of 500 ms, so the next text cancels this lookup and the
  // half-typed link is never requested.
  await write('https://a.exam', 300);
  // The smb link comes first but is skipped in favour of the web link after it.
  await write('smb://share/plan https://a.example');
  await write('https://b.example');
  expect(asked.map(({ url }) => url)).toEqual(['https://a.example', 'https://b.example']);

  // The newer link is answered first. The late answer for a.example must not replace its card.
  for (const { url, answer$ } of asked.toReversed()) answer$.next([preview(url)]);
  expect(await shownAfter(0)).toBe('https://b.example');
  expect(await write('no link', 0)).toBeUndefined();
  // The late answer was still stored by the service, so the returning link gets its card without a
  // third request.
  expect(await write('https://a.example again')).toBe('https://a.example');
  expect(asked).toHaveLength(2);
});

it('asks nothing while the user has previews switched off', async () => {
  // Only showLinkPreview is off here; the user's own link_preview setting stays true, and one of
  // the two being false is enough.
  const { asked, write } = setUp(false);
  await write('https://a.example');
  expect(asked).toEqual([]);
});

it.each(['javascript:alert(1)', 'file:///etc/passwd'])('does not link to %s', (url) => {
  const fixture = TestBed.createComponent(LinkCardComponent);
  fixture.componentRef.setInput('link', preview(url));
  fixture.detectChanges();
  // The anchor itself is still rendered, but a null address removes its href attribute.
  expect((fixture.nativeElement as HTMLElement).querySelector('a[href]')).toBeNull();
});
