/*
 * Opens a child window at the address the page sends and waits for a request to the address in its
 * redirect_uri parameter. The code and state, or the error, found there go to the main window's
 * page. Closing the window before that counts as giving up and is reported with a null error.
 */
import { IPCCalls } from '@base/ipc-calls';
import { webAddress } from '../bridge/checks';
import type { Host } from '../host';
import type { TolvarinWindow } from '../window/tolvarin-window';
import type { Logger } from './logger';

/** Single sign-on: shows the identity provider in a window without a bridge, and catches its redirect. */
export class Oauth {
  constructor(
    private readonly host: Host,
    private readonly logger: Logger,
    private readonly main: TolvarinWindow,
  ) {
    host.messages.notice(IPCCalls.RMOauthAuthentication, [webAddress], (address) => this.signOn(address));
  }

  private signOn(address: string): void {
    const parent = this.main.window!;
    const window = this.host.runtime.createWindow({ kind: 'plain', parent });
    const giveUp = () => {
      this.logger.write('[OAuth] Browser Window wurde vom Nutzer geschlossen.');
      parent.send(IPCCalls.MROauthAuthError, { error: null });
    };
    window.once('closed', giveUp);
    window.on('link', (link) => this.main.openLink(link));

    const onRedirect = (redirect: string) => {
      const query = new URL(redirect).searchParams;
      const [code, state, error] = ['code', 'state', 'error'].map((name) => query.get(name));
      // An error takes precedence over a code. A redirect with neither changes nothing, and the
      // window stays open.
      if (error !== null) {
        this.logger.write(`[OAuth] Es ist ein Fehler bei der Authentifizierung aufgetreten: ${error}`);
        window.off('closed', giveUp);
        parent.send(IPCCalls.MROauthAuthError, { error });
      } else if (code) {
        this.logger.write('[OAuth] Token empfangen');
        this.logger.write(`[OAuth] State empfangen, ${state}`);
        // Must happen before the window goes, or the page would hear of a failure besides the
        // success.
        window.off('closed', giveUp);
        setImmediate(() => window.destroy());
        parent.send(IPCCalls.MROauthAuthSuccess, { code, state });
      }
    };
    const redirectAddress = new URL(address).searchParams.get('redirect_uri');
    // Set up before the load, so that even an immediate redirect is caught.
    if (redirectAddress) window.stopRequests(redirectAddress, onRedirect);
    window.load(address);
    window.show();
  }
}
