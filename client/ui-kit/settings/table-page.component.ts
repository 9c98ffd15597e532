/*
 * Lays out a settings page whose body is a single table. The class holds nothing but inputs; the
 * template passes `title` and `icon` on to the settings page, which is always asked to be wide and
 * filled, and projects the caller's content into three places. The grid around the table uses
 * `minmax(0, 1fr)` so that a long table is held to the height left over and does not stretch the
 * page. The host binding clears the `title` attribute, which the browser would otherwise show as a
 * tooltip over the whole page.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import type { IconBaseEnum } from '../icon/icon-table';
import { SettingsPageComponent } from './settings-page.component';

/** A page around one table, which fills the sheet. Content marked `actions` goes into the head, `tools` above the table. */
@Component({
  selector: 'app-table-page',
  imports: [SettingsPageComponent, TranslatePipe],
  template: `
    <app-settings-page [title]="title()" [icon]="icon()" [wide]="true" [fills]="true">
      <ng-container actions><ng-content select="[actions]" /></ng-container>
      @if (heading()) {
        <div>
          <h2>
            {{ heading() | translate }}
            @if (count(); as count) {
              <span>({{ count }})</span>
            }
          </h2>
          @if (description()) {
            <p>{{ description() | translate }}</p>
          }
        </div>
      }
      <div class="tools"><ng-content select="[tools]" /></div>
      <div class="table"><ng-content /></div>
    </app-settings-page>
  `,
  styles: `
    :host {
      flex: 1;
      display: flex;
      min-width: 0;
      height: 100%;
    }

    h2 {
      font: var(--type-heading);
    }

    h2 span {
      color: var(--text-faint);
      font-weight: 400;
    }

    p {
      max-width: 640px;
      margin-block-start: var(--space-1);
      color: var(--text-soft);
    }

    .tools {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-2);
    }

    .tools ::ng-deep > app-search-input {
      flex: 1 1 120px;
      min-width: 0;
      max-width: 310px;
      margin-inline-start: auto;
    }

    :host-context(.narrow) .tools ::ng-deep > app-search-input {
      max-width: none;
    }

    .tools:empty {
      display: none;
    }

    .table {
      flex: 1 1 0;
      display: grid;
      grid-template: minmax(0, 1fr) / minmax(0, 1fr);
      min-height: 200px;
      margin-block-end: calc(-1 * var(--space-2));
      margin-inline: calc(-1 * var(--space-2));
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.title]': 'null' },
})
export class TablePageComponent {
  /** A translation key, as are `heading` and `description`. */
  readonly title = input.required<string>();
  /**
   * The template literal type accepts the enum's plain string values, so a caller's template can
   * write the icon's name as text.
   */
  readonly icon = input<`${IconBaseEnum}`>();
  /**
   * While this is empty the whole block is left out, and `description` and `count` do not show
   * either.
   */
  readonly heading = input('');
  /**
   * Drawn only below a heading; when empty, no paragraph is made.
   */
  readonly description = input('');
  /** Shown behind the heading, unless it is 0. */
  readonly count = input<number | null>();
}
