import { inject, Pipe, type PipeTransform } from '@angular/core';
import { Role } from '@core/models/company/role';
import { TolvarinService } from '@core/session/tolvarin.service';
import { roleName } from '@kit/chips/chip-name';
import { TranslateService } from '@ngx-translate/core';

/** A role's name as people read it. Impure, because built-in roles are named in the current language. */
@Pipe({ name: 'roleName', pure: false })
export class RoleNamePipe implements PipeTransform {
  private readonly edition = inject(TolvarinService).appType;
  private readonly translations = inject(TranslateService);

  transform(role: Role): string {
    const { text, isKey } = roleName(role, this.edition);
    return isKey ? String(this.translations.instant(text)) : text;
  }
}
