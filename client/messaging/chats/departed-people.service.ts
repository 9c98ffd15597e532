import { Injectable, inject } from '@angular/core';
import { UsersService } from '@api/users/users.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom } from 'rxjs';

/** Names the chosen people who have left: no event tells an open form of it. */
@Injectable({ providedIn: 'root' })
export class DepartedPeopleService {
  private readonly users = inject(UsersService);
  private readonly messages = inject(GlobalDialogMessageService);

  /** Tells the user if the refusal is about such people. False if it has another reason. */
  async explain({ isUnanswered }: ApiError, chosen: readonly User[]): Promise<boolean> {
    if (!chosen.length || isUnanswered) return false;
    const colleagues = await firstValueFrom(this.users.infos(chosen.map(({ id }) => id)));
    if (colleagues instanceof ApiError) return false;
    const present = new Set(colleagues.filter(({ deleted }) => !deleted).map(({ id }) => id));
    const names = chosen.filter(({ id }) => !present.has(id)).map(({ name }) => name);
    if (!names.length) return false;
    void this.messages.showNotice(
      DialogMessageKind.error,
      'dashboard.departedPeople.title',
      'dashboard.departedPeople.message',
      { names: names.join(', ') },
    );
    return true;
  }
}
