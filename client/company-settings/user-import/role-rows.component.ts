/*
 * Renders the given roles as a list of toggle buttons of which at most one distinct role is
 * pressed. The parent passes the roles and binds the selection both ways; a click writes the new
 * choice straight into that model, and the pressed state and check mark follow from it. The
 * component holds no state of its own besides the two bindings.
 */
import { ChangeDetectionStrategy, Component, input, model } from '@angular/core';
import type { Role } from '@core/models/company/role';
import { IconComponent } from '@kit/icon/icon.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { RoleNamePipe } from '@widgets/role-picker/role-name.pipe';

/** Chooses one role; choosing it again clears the choice. */
@Component({
  selector: 'app-role-rows',
  imports: [FormatDatePipe, IconComponent, RoleNamePipe, RovingListDirective, TranslatePipe],
  template: `
    <div appRovingList="button">
      @for (role of roles(); track role.id) {
        @let isSelected = role.id === selected()?.id;
        <button
          type="button"
          [attr.aria-pressed]="isSelected"
          (click)="selected.set(isSelected ? null : role)"
        >
          <app-icon icon="group" />
          <span>
            <bdi>{{ role | roleName }}</bdi>
            <small>
              {{ role.time | formatDate: 'DD.MM.YYYY' }}
              @if (role.global) {
                • {{ 'dashboard.companySettings.user.wizard.globalRole' | translate }}
              }
            </small>
          </span>
          @if (isSelected) {
            <app-icon icon="check" />
          }
        </button>
      }
    </div>
  `,
  styles: `
    button {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      width: 100%;
      padding: var(--space-2) var(--space-3);
      border-radius: var(--radius-m);
      font: var(--type-label);
      text-align: start;
    }

    button:hover {
      background: var(--hover);
    }

    button[aria-pressed='true'] {
      background: var(--chosen);
    }

    span {
      flex: 1;
    }

    small {
      display: block;
      color: var(--text-soft);
      font: var(--type-note);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RoleRowsComponent {
  /**
   * Shown in the order given. The id tracks the rows, so it should be unique within the list.
   */
  readonly roles = input.required<readonly Role[]>();
  /**
   * Null when nothing is chosen. Compared by id, not by reference, so a role loaded anew still
   * shows as pressed. With role 2 chosen, a click on 2 writes null and a click on 3 writes role 3.
   */
  readonly selected = model.required<Role | null>();
}
