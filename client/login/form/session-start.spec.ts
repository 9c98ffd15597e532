import { Router } from '@angular/router';
import { User } from '@core/models/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { startDevice } from '@crypto/testing/device';
import { KeyServer } from '@crypto/testing/key-server';
import { Store } from '@ngrx/store';
import { BehaviorSubject, NEVER } from 'rxjs';
import { SessionStartService } from './session-start.service';

it('opens the chats for the owner of the keys on this device, and drops them for anybody else', async () => {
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
  await encryption.generateKeys('key password', new BehaviorSubject<any[]>([]));
  const userWith = (id: number) => Object.assign(new User(), { id });

  await injector.get(SessionStartService).enter(userWith(5), 'new client key');
  expect(router.navigateByUrl).toHaveBeenLastCalledWith('/chats');
  await injector.get(SessionStartService).enter(userWith(12), 'new client key');
  expect(router.navigateByUrl).toHaveBeenLastCalledWith('/start/set-private-key');
  expect(await encryption.getPrivateEncKey()).toBeNull();
});
