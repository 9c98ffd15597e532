/*
 * Shows the organisations in a searchable select box and switches the administration to the chosen
 * one. A choice is shown at once, but takes effect only after mayLeave agrees; otherwise the box
 * goes back to the current organisation. How the choice was made matters: after a pointer the
 * switch leads to the info page, after a key it stays on the current page. The host listeners
 * record this in usesPointer before selected reads it.
 */
import { ChangeDetectionStrategy, Component, computed, inject, linkedSignal } from '@angular/core';
import { Router } from '@angular/router';
import { contains } from '@base/text/searching';
import { CompanyLogoComponent } from '@kit/avatar/company-logo.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { UnsavedWork } from '@kit/modal/unsaved-work';
import { type Option, SelectBoxComponent } from '@kit/selection/select-box.component';
import { TranslatePipe } from '@ngx-translate/core';
import { CompanySettingsService } from '../company-settings.service';
import { MemberCountComponent } from './member-count.component';

/** Chooses the organisation to administer, and creates new ones. */
@Component({
  selector: 'app-company-selector',
  imports: [
    CompanyLogoComponent,
    HeadMarkComponent,
    IconButtonComponent,
    MemberCountComponent,
    SelectBoxComponent,
    TranslatePipe,
  ],
  template: `
    @let title = 'dashboard.companySettings.navigation.organisation.Title' | translate;
    <header>
      <app-head-mark />
      <h2>{{ title }}</h2>
      @if (admin.permissions().adminAddOrganisations) {
        <app-icon-button
          icon="addCircleOutline"
          [hoverText]="'dashboard.companySettings.navigation.companySelect.add' | translate"
          (clicked)="newCompany()"
        />
      }
    </header>
    <div class="box">
      <app-select-box
        placeholder="dashboard.companySettings.placeholder"
        notFoundText="dashboard.companySettings.notFoundMsg"
        [label]="title"
        [options]="options()"
        [value]="shownId()"
        [searchable]="true"
        [searchFn]="searchFn"
        [disabled]="!admin.companies().length"
        (valueChange)="selected($event)"
      >
        <ng-template let-option>
          <span class="cut" dir="auto" [title]="option.text">{{ option.text }}</span>
        </ng-template>
      </app-select-box>
      <app-company-logo [model]="admin.selectedCompany()" [sizePx]="36" />
      <app-member-count [company]="admin.selectedCompany()" />
    </div>
  `,
  styles: `
    :host {
      display: block;
      padding: var(--space-2) var(--space-2) 0;
    }

    header {
      display: flex;
      align-items: center;
      height: 52px;
      padding-block-start: var(--space-2);
      padding-inline-start: var(--space-2);
      --target: var(--target-min);
    }

    h2 {
      flex: 1;
      color: var(--text-faint);
      font: var(--type-note);
      font-weight: 600;
    }

    .box {
      position: relative;
      font: var(--type-label);
      --select-height: 52px;
      --select-padding-block: 0 18px;
      --select-padding-start: 54px;
    }

    app-company-logo,
    app-member-count {
      position: absolute;
      pointer-events: none;
    }

    app-company-logo {
      inset-block-start: var(--space-2);
      inset-inline-start: var(--space-2);
    }

    app-member-count {
      inset-block-end: var(--space-2);
      inset-inline-start: var(--select-padding-start);
      color: var(--text-faint);
      font: var(--type-meta);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '(document:pointerdown)': 'noteInput(true)',
    '(keydown)': 'noteInput(false)',
    '(input)': 'noteInput(false)',
  },
})
export class CompanySelectorComponent {
  protected readonly admin = inject(CompanySettingsService);
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();

  private readonly unsavedWork = inject(UnsavedWork);

  /**
   * Holds the latest kind of input. Pointer presses count anywhere in the document, keys and
   * typing only inside this component.
   */
  private usesPointer = false;
  /**
   * Follows the organisation that is being switched to, or else the current one. It can also be
   * set by hand, which lasts until one of the two changes.
   */
  protected readonly shownId = linkedSignal(() => this.admin.awaitedId() ?? this.admin.companyId());
  /** The selected organisation is named even before the list has arrived. */
  protected readonly options = computed(() => {
    const [selected, listed] = [this.admin.selectedCompany(), this.admin.companies()];
    // The selected organisation goes first if the list lacks it: with 7 selected and 3 and 5
    // listed, the options are 7, 3, 5. If the list has it, the order stays, and no id appears
    // twice.
    const all = listed.some(({ id }) => id === selected.id) ? listed : [selected, ...listed];
    return all.map(({ id, name }): Option<number> => ({ value: id, text: name }));
  });

  /**
   * Part of the number is enough as well: 12 finds the organisations 312 and 1200.
   */
  protected readonly searchFn = (term: string, { value, text }: Option<number>): boolean =>
    contains(text, term) || String(value).includes(term);

  /** A method: a listener that yields false, as an assignment would, cancels the key. */
  protected noteInput(isPointer: boolean): void {
    this.usesPointer = isPointer;
  }

  protected async selected(id: number): Promise<void> {
    // Set before the question is asked. Otherwise setting the old id again after a refusal would
    // be no change to the signal, and the box would not be told to go back.
    this.shownId.set(id);
    // Searches the same two sources as options, because the selected organisation may be missing
    // from the list.
    const entry = [...this.admin.companies(), this.admin.selectedCompany()].find((each) => each.id === id);
    if (await this.mayLeave()) void this.admin.setSelectedCompany(entry);
    else this.shownId.set(this.admin.companyId());
  }

  /** A new organisation is selected at once. */
  protected async newCompany(): Promise<void> {
    // Asked before the dialog opens, so a refusal leaves the page as it is and nothing is created.
    if (!(await this.unsavedWork.mayLeave())) return;
    void this.dialogs.open(() => import('./new-company.component').then((m) => m.NewCompanyComponent));
  }

  /**
   * Settles whether the current page may be left, and after a pointer choice also leaves it. The
   * result is true only if the user may go on.
   */
  private async mayLeave(): Promise<boolean> {
    const info = '/company-settings/info';
    // On the info page the router would by default ignore a navigation to the same address and not
    // report success, so unsaved work is asked about directly.
    if (!this.usesPointer || this.router.url === info) return this.unsavedWork.mayLeave();
    // Yields false when a guard stops the navigation, and then the organisation is not switched.
    return this.router.navigateByUrl(info);
  }
}
