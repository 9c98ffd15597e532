import { inject, Injectable, type Provider } from '@angular/core';
import { Store } from '@ngrx/store';
import { filter, firstValueFrom, merge, tap } from 'rxjs';

import { UsersService } from '@api/users/users.service';
import { User } from '@core/models/people/user';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import type { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectVerifiedUsers } from '@core/store/verified-users';
import { EncryptionService } from '@crypto/encryption.service';

import { UserVerification } from './avatar-services';

/** Compares a user's signing key with the one that was verified. */
@Injectable()
class KeyVerificationService extends UserVerification {
  private readonly session = inject(TolvarinService);
  private readonly users = inject(UsersService);
  private readonly encryption = inject(EncryptionService);

  private readonly store = inject(Store);

  /** Users who asked for a chat's key: theirs is new, so the one in their record is outdated. */
  private readonly renewed = new Set<number>();
  override readonly changes$ = merge(
    this.store.select(selectVerifiedUsers),
    inject(SocketConnectionService).socketEvents$.pipe(
      filter(({ type }) => type === SocketEvent.KeyRequest),
      tap(({ payload }) => this.renewed.add(Number(payload[0]?.asking_user?.id))),
    ),
  );
  private readonly verifiedUsers = this.store.selectSignal(selectVerifiedUsers);
  /** Requests that are under way: many pictures of one person appear at the same time. */
  private readonly requests = new Map<number, Promise<User | null | ApiError>>();

  override async isVerified(user: User): Promise<boolean> {
    if (user.id === this.session.userInfo?.id) return false;
    // Most users were never verified; their keys need not be fetched to know it.
    if (!this.verifiedUsers().some((record) => record.userId === user.id)) return false;
    const isKnown = user.publicSigningKey && !this.renewed.has(user.id);
    const withKey = isKnown ? user : await this.fetchWithKey(user.id);
    return withKey instanceof User && (await this.encryption.isUserVerified(withKey));
  }

  private fetchWithKey(id: number): Promise<User | null | ApiError> {
    const known = this.requests.get(id);
    if (known) return known;
    const request = firstValueFrom(this.users.info(id, true)).finally(() => this.requests.delete(id));
    this.requests.set(id, request);
    return request;
  }
}

/** For the routes behind the login, so that the login page needs no encryption for its pictures. */
export const provideUserVerification = (): Provider => ({
  provide: UserVerification,
  useClass: KeyVerificationService,
});
