/*
 * Draws groups of links to settings pages and marks the one whose route is active. Each entry
 * takes one of three forms: an external link, a dimmed one without an address, or a router link,
 * which alone can be active, carry a warning or fill its icon. The router does the navigating;
 * `chosen` only tells the host of the click. When a link becomes active, by a click or by the
 * address, it scrolls itself into view.
 */
import { ChangeDetectionStrategy, Component, input, output, signal } from '@angular/core';
import { RouterLink, RouterLinkActive } from '@angular/router';
import { TranslatePipe } from '@ngx-translate/core';
import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { RovingListDirective } from '../lists/roving-list.directive';
import { TooltipDirective } from '../tooltip/tooltip.directive';

/**
 * The list is tracked by `path`, so paths must differ within a group.
 */
export interface SettingsNavEntry {
  /** Relative to the route that shows the list; with `isExternal`, an address that opens in a new window. */
  path: string;
  /**
   * Is looked at first; `isDisabled` matters for internal entries alone. The new window gets no
   * reference back to this one.
   */
  isExternal?: boolean;
  /**
   * Drawn filled while the entry is active or under the pointer, in router links only.
   */
  icon: IconBaseEnum;
  /** A translation key, as is `warning`. */
  label: string;
  /**
   * Shown as an error icon at the end of the row. The translated text is both its tooltip and its
   * name for screen readers; without a text there is no icon.
   */
  warning?: string;
  /** Listed, but dimmed and leading nowhere. */
  isDisabled?: boolean;
}

/**
 * Groups are tracked by title, so titles must differ, and no more than one group can go without.
 */
export interface SettingsNavGroup {
  /**
   * Without it no heading is drawn. Only in the last place does such a group move to the foot;
   * elsewhere it simply follows the one before.
   */
  title?: string;
  entries: SettingsNavEntry[];
}

/** The list of pages beside a sheet of settings. A last group without a title stands at the foot; content stands above. */
@Component({
  selector: 'app-settings-nav',
  imports: [
    IconComponent,
    RouterLink,
    RouterLinkActive,
    RovingListDirective,
    TooltipDirective,
    TranslatePipe,
  ],
  template: `
    <ng-content />
    <nav appRovingList [attr.aria-label]="label() | translate">
      @for (group of groups(); track group.title) {
        @if (group.title) {
          <h2>{{ group.title | translate }}</h2>
        }
        <ul [class.foot]="$last && !group.title">
          @for (entry of group.entries; track entry.path) {
            <li>
              @if (entry.isExternal) {
                <a target="_blank" rel="noopener noreferrer" [href]="entry.path" (click)="chosen.emit(entry)">
                  <app-icon [icon]="entry.icon" />
                  <span class="cut">{{ entry.label | translate }}</span>
                </a>
              } @else if (entry.isDisabled) {
                <a role="link" aria-disabled="true">
                  <app-icon [icon]="entry.icon" />
                  <span class="cut">{{ entry.label | translate }}</span>
                </a>
              } @else {
                <a
                  #anchor
                  #link="routerLinkActive"
                  routerLinkActive="active"
                  ariaCurrentWhenActive="page"
                  [routerLink]="entry.path"
                  (isActiveChange)="$event && anchor.scrollIntoView({ block: 'nearest' })"
                  (click)="chosen.emit(entry)"
                  (mouseenter)="currentlyHovering.set(entry.path)"
                  (mouseleave)="currentlyHovering.set(null)"
                >
                  <app-icon
                    [icon]="entry.icon"
                    [filled]="link.isActive || currentlyHovering() === entry.path"
                  />
                  <span class="cut">{{ entry.label | translate }}</span>
                  @if (entry.warning | translate; as warning) {
                    <span class="warning" role="img" [attr.aria-label]="warning" [appTooltip]="warning">
                      <app-icon icon="error" />
                    </span>
                  }
                </a>
              }
            </li>
          }
        </ul>
      }
    </nav>
  `,
  styles: `
    :host {
      flex: none;
      display: flex;
      flex-direction: column;
      width: 240px;
      overflow: hidden auto;
      scrollbar-width: thin;
    }

    nav {
      flex: 1 0 auto;
      display: flex;
      flex-direction: column;
      padding: var(--space-2) var(--space-2) var(--space-4);
    }

    h2 {
      padding: var(--nav-title-padding, var(--space-4) var(--space-2) var(--space-2));
      color: var(--text-faint);
      font: var(--type-note);
      font-weight: 600;
    }

    .foot {
      margin-block-start: auto;
      padding-block-start: var(--space-4);
    }

    a {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: var(--nav-entry-height, 36px);
      padding-inline: var(--space-2);
      border-radius: var(--radius-m);
      color: var(--text-soft);
      font: var(--type-body);
      --icon-ink: currentColor;
    }

    a[aria-disabled] {
      opacity: 0.45;
    }

    a[href]:hover {
      background: var(--hover);
    }

    a.active {
      background: var(--selected);
      box-shadow: var(--shadow-1);
      color: var(--text);
      font: var(--type-label);
    }

    app-icon {
      flex: none;
      width: 20px;
      height: 20px;
    }

    .warning {
      display: flex;
      margin-inline-start: auto;
      color: var(--danger);
    }

    :host-context(.narrow) a {
      height: 48px;
    }

    @media (width < 700px) {
      :host {
        width: 100%;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SettingsNavComponent {
  /** A translation key that names the list. */
  readonly label = input.required<string>();
  /**
   * Groups and entries appear in the order given.
   */
  readonly groups = input.required<SettingsNavGroup[]>();
  /**
   * Emitted on a click beside the link's own navigation, also for the page that is already open. A
   * disabled entry emits nothing.
   */
  readonly chosen = output<SettingsNavEntry>();

  /**
   * The `path` of the router link under the pointer, or null. One signal serves the whole list, as
   * the pointer is on one entry at a time.
   */
  protected readonly currentlyHovering = signal<string | null>(null);
}
