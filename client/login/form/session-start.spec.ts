/*
 * Runs the session start against a test key server, on a device whose router, store and push
 * connection are stubs, so the chosen route can be read from the recorded calls. The steps build
 * on each other: a login without keys, one after keys were generated, then two by other people.
 */
import { Router } from '@angular/router';
import { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { startDevice } from '@crypto/testing/device';
import { KeyServer } from '@crypto/testing/key-server';
import { Store } from '@ngrx/store';
import { BehaviorSubject, NEVER } from 'rxjs';
import { SessionStartService } from './session-start.service';

it('opens the chats for the owner of the keys on this device, and starts afresh for anybody else', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const router = { navigateByUrl: vi.fn(async () => true) };
  const { encryption, injector } = startDevice(await new KeyServer().start(), 5, undefined, [
    SessionStartService,
    { provide: Router, useValue: router },
    { provide: Store, useValue: { dispatch: () => undefined, selectSignal: () => () => [] } },
    {
      provide: SocketConnectionService,
      useValue: { checkAuthentification: () => undefined, reconnect$: NEVER },
    },
  ]);
  const session = Object.assign(injector.get(TolvarinService), { forgetUser: vi.fn() });
  // Addresses are compared only where both sides have one; without this, the same id with another
  // address could pass as the owner.
  session.userInfo!.email = 'ada@one.example';
  const start = injector.get(SessionStartService);
  // Stubbed because the real one loads the page anew.
  const restart = vi.spyOn(start, 'restart').mockResolvedValue();
  const userWith = (id: number, email = 'ada@one.example') => Object.assign(new User(), { id, email });

  await start.enter(userWith(5), 'new client key');
  expect(router.navigateByUrl).toHaveBeenLastCalledWith('/start/set-private-key', { replaceUrl: true });
  await encryption.generateKeys('key password', new BehaviorSubject<any[]>([]));
  await start.enter(userWith(5), 'new client key');
  expect(router.navigateByUrl).toHaveBeenLastCalledWith('/chats', { replaceUrl: true });
  expect(restart).not.toHaveBeenCalled();

  // The first differs by id, 12 against 5; the second shares id 5 and differs by address alone.
  for (const other of [userWith(12), userWith(5, 'eve@other-server.example')])
    await start.enter(other, 'new client key');
  expect(session.forgetUser).toHaveBeenCalledTimes(2);
  expect(restart).toHaveBeenCalledTimes(2);
  // Still the two calls from above, as a takeover returns through `restart` before it reaches the
  // router.
  expect(router.navigateByUrl).toHaveBeenCalledTimes(2);
});
