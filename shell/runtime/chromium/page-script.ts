/** Runs first in every document of a window with a bridge. It shares the page's world. */
import { ShellBridgeName } from '@base/shell-bridge';
import { type Channel, createCaptureBridge, createShellBridge } from '../../bridge/create-bridge';
import { isOwnPage } from '../own-page';
import { limitBrowser } from './limit-browser';
import { type Answer, BINDING, FOCUS, type PageSetup, type ToHost, type ToPage } from './page-protocol';

declare const SETUP: PageSetup;

interface NavigateEvent extends Event {
  destination: { url: string; sameDocument: boolean };
  downloadRequest: string | null;
}

const binding = Reflect.get(window, BINDING) as (text: string) => void;
Reflect.deleteProperty(window, BINDING);
// Cloning refuses what cannot be copied, where JSON would drop it silently.
const post = (message: ToHost) => binding(JSON.stringify(structuredClone(message)));

if (window === top && isOwnPage(location.href, SETUP.ownPage)) {
  const channel = openChannel();
  // Without a list of sources the client uses the browser's own picker, the only way to capture here.
  const { getMediaSources: _, ...bridge } = createShellBridge(channel, SETUP.info);
  const value = Object.freeze(SETUP.kind === 'main' ? bridge : createCaptureBridge(channel));
  Object.defineProperty(window, ShellBridgeName, { value });
  limitBrowser();
  if (SETUP.kind === 'main') {
    catchNewWindows();
    catchLeaving();
    followFocus(channel);
  }
}

function openChannel(): Channel {
  const receivers = new Map<string, (args: unknown[]) => void>();
  const waiting = new Map<string, (answer: Answer) => void>();
  const valueOf = ({ value, error }: Answer) => {
    if (error !== undefined) throw new Error(error);
    return value;
  };
  const revive = (_name: string, value: any) =>
    typeof value?.$bytes === 'string'
      ? Uint8Array.from(atob(value.$bytes), (byte) => byte.charCodeAt(0))
      : value;

  Object.defineProperty(window, SETUP.secret, {
    value(text: string) {
      const message = JSON.parse(text, revive) as ToPage;
      if ('name' in message) return receivers.get(message.name)?.(message.args);
      waiting.get(message.id)?.(message);
      waiting.delete(message.id);
    },
  });
  return {
    listen: (name, receiver) => void receivers.set(name, receiver),
    notice: (name, args) => post({ kind: 'notice', name, args }),
    request(name, args) {
      const id = crypto.randomUUID();
      post({ kind: 'request', id, name, args });
      return new Promise<Answer>((resolve) => waiting.set(id, resolve)).then(valueOf);
    },
    blocking(name, args) {
      // The question takes the way of all messages, which keeps their order; the request only fetches the answer.
      const id = crypto.randomUUID();
      post({ kind: 'blocking', id, name, args });
      const request = new XMLHttpRequest();
      request.open('GET', `/${SETUP.secret}/${id}`, false);
      request.send();
      return valueOf(JSON.parse(request.responseText));
    },
  };
}

/** The host closes new windows too, but only after they have flashed up. */
function catchNewWindows(): void {
  window.open = (address) => {
    if (address) post({ kind: 'link', address: new URL(address, document.baseURI).href });
    return null;
  };
  const onClick = (event: MouseEvent) => {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement);
    if (!link?.href || link.hasAttribute('download') || event.defaultPrevented || event.button > 1) return;
    const wantsWindow = link.target === '_blank' || event.button === 1 || event.ctrlKey || event.shiftKey;
    if (!wantsWindow) return;
    event.preventDefault();
    post({ kind: 'link', address: link.href });
  };
  addEventListener('click', onClick);
  addEventListener('auxclick', onClick);
}

/** A window's close button can be refused only by objecting to the page's unloading. */
function catchLeaving(): void {
  let isReloading = false;
  (Reflect.get(window, 'navigation') as EventTarget).addEventListener('navigate', (event) => {
    const { destination, downloadRequest } = event as NavigateEvent;
    if (destination.sameDocument || downloadRequest !== null) return;
    isReloading = isOwnPage(destination.url, SETUP.ownPage);
    if (isReloading) return;
    event.preventDefault();
    post({ kind: 'link', address: destination.url });
  });
  addEventListener('beforeunload', (event) => {
    // The host's own event before quitting is meant for the client.
    if (!event.isTrusted) return;
    if (isReloading) return void (isReloading = false);
    // The page stays, so the client must not tidy up.
    event.stopImmediatePropagation();
    event.preventDefault();
    post({ kind: 'closing' });
  });
}

/** Playwright has every page believe that it has the focus, and the client would never raise a notification. */
function followFocus(channel: Channel): void {
  let hasFocus = true;
  document.hasFocus = () => hasFocus;
  channel.listen(FOCUS, ([isActive]) => {
    if (isActive === hasFocus) return;
    hasFocus = !hasFocus;
    dispatchEvent(new FocusEvent(hasFocus ? 'focus' : 'blur'));
  });
}
