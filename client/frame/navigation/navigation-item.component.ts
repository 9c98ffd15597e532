/*
 * Renders a link if it is given router commands and a button otherwise, both around the same icon
 * and dot. The item looks chosen if its parent says so, if its toggle is pressed or if the router
 * is at its address. The last of these is worked out anew as the router sends events.
 */
import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { type IsActiveMatchOptions, Router, RouterLink } from '@angular/router';
import { Brands } from '@base/brands';
import type { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Pages further down count as well: an item for /chats is also active at /chats/5, whatever the
 * fragment.
 */
const below: IsActiveMatchOptions = {
  paths: 'subset',
  queryParams: 'subset',
  fragment: 'ignored',
  matrixParams: 'ignored',
};

/** The settings item stands for all their pages, whether it links to one or, without commands, opens a menu. */
const settingsAreas = ['/client-settings', '/company-settings'];

/** One square of the navigation bar. */
@Component({
  selector: 'app-navigation-item',
  imports: [IconComponent, NgTemplateOutlet, RouterLink, TooltipDirective, TranslatePipe],
  template: `
    @if (routerLink()?.length) {
      <a
        [routerLink]="routerLink()"
        [attr.aria-label]="tip()"
        [attr.aria-description]="badge() ? ('dashboard.chats.chatList.unread' | translate) : null"
        [attr.aria-current]="isHere() ? 'page' : null"
        [appTooltip]="tip()"
        tooltipSide="right"
      >
        <ng-container [ngTemplateOutlet]="content" />
      </a>
    } @else {
      <button
        type="button"
        [attr.aria-label]="tip()"
        [attr.aria-description]="badge() ? ('dashboard.chats.chatList.unread' | translate) : null"
        [attr.aria-current]="isHere() ? 'page' : null"
        [attr.aria-pressed]="isPressed()"
        [appTooltip]="tip()"
        tooltipSide="right"
      >
        <ng-container [ngTemplateOutlet]="content" />
      </button>
    }
    <ng-template #content>
      @if (icon()) {
        <app-icon [icon]="icon()" [filled]="active() || isHovered()" />
      }
      @if (badge()) {
        <span class="dot"></span>
      }
    </ng-template>
  `,
  styleUrl: './navigation-item.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    // Not "active", which `appMenu` takes from its element when the menu closes.
    '[class.chosen]': 'active()',
    '[attr.data-brand]': 'brand()',
    '(pointerenter)': 'isHovered.set(true)',
    '(pointerleave)': 'isHovered.set(false)',
  },
})
export class NavigationItemComponent {
  readonly icon = input<`${IconBaseEnum}`>();
  /**
   * Only zero or not matters: the dot shows no number.
   */
  readonly badge = input(0);
  readonly routerLink = input<readonly string[]>();
  readonly tip = input<string>();
  readonly brand = input<string>(Brands.Tolvarin);
  /**
   * Makes the item look chosen without announcing it as the current page or as pressed.
   */
  readonly triggerActive = input(false);
  /** Whether the part that the button toggles shows. */
  readonly isPressed = input<boolean | null>(null);
  private readonly router = inject(Router);

  protected readonly isHovered = signal(false);
  private readonly navigation = toSignal(this.router.events);
  protected readonly isHere = computed(() => {
    // The value is not used. Reading it makes this run again after each router event, as isActive
    // is not a signal and would leave a stale result.
    this.navigation();
    const link = this.routerLink();
    // An empty list passes as well, since every holds for no elements; without any list the item
    // is not here.
    const isSettings = link?.every((address) => address.startsWith('/client-settings'));
    // Other links are compared by their first command alone: ['/chats', '5'] is matched as /chats.
    const addresses = isSettings ? settingsAreas : link?.slice(0, 1);
    return !!addresses?.some((address) => this.router.isActive(address, below));
  });
  /**
   * A null from isPressed, for a button that toggles nothing, counts as not pressed.
   */
  protected readonly active = computed(() => this.triggerActive() || this.isPressed() || this.isHere());
}
