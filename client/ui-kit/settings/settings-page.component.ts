import { ChangeDetectionStrategy, Component, computed, ElementRef, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { isNarrow } from '@core/services/current-window-width';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, map } from 'rxjs';
import { IconButtonComponent } from '../button/icon-button.component';
import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { ResponsiveWebAppService } from '../layout/responsive-web-app.service';
import { catchLostFocus } from '../overlay/catch-lost-focus';

/** A page of settings: a head, then one scrolling column of cards. Content marked `actions` goes into the head, `footer` stays in view below. */
@Component({
  selector: 'app-settings-page',
  imports: [IconButtonComponent, IconComponent, TranslatePipe],
  template: `
    <header>
      @if (hasWayBack()) {
        <app-icon-button
          hoverText="label.back"
          icon="thinArrowLeft"
          (click)="$event.stopPropagation()"
          (clicked)="showList()"
        />
      } @else if (icon(); as icon) {
        <span class="head-mark"><app-icon [icon]="icon" /></span>
      }
      <h1 class="cut" tabindex="-1">{{ title() | translate }}</h1>
      <ng-content select="[actions]" />
    </header>
    <div class="scroller">
      <div class="column" [class.wide]="wide()" [class.fills]="fills()"><ng-content /></div>
    </div>
    <footer><ng-content select="[footer]" /></footer>
  `,
  styles: `
    :host {
      position: relative;
      flex: 1;
      display: flex;
      flex-direction: column;
      min-width: 0;
      height: 100%;
      --under: var(--sheet);
    }

    header {
      flex: none;
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      justify-content: flex-end;
      gap: var(--space-2) var(--space-3);
      min-height: 60px;
      padding: 7px var(--space-4);
      border-block-end: 1px solid var(--line);
    }

    h1 {
      flex: 1 1 64px;
      outline: none;
      font: var(--type-heading);
    }

    .scroller {
      flex: 1;
      min-height: 0;
      padding: var(--space-4);
      overflow: hidden auto;
      scrollbar-width: thin;
    }

    .column {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
      max-width: 532px;
      margin-inline: auto;
    }

    footer {
      flex: none;
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--space-3);
      padding: var(--space-3) max(var(--space-4), (100% - 532px) / 2);
      border-block-start: 1px solid var(--line);
    }

    footer:empty {
      display: none;
    }

    .wide {
      max-width: none;
    }

    .fills {
      display: flex;
      flex-direction: column;
      height: 100%;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.title]': 'null' },
})
export class SettingsPageComponent {
  /** A translation key or a finished text. */
  readonly title = input.required<string>();
  readonly icon = input<`${IconBaseEnum}`>();
  /** For a table: the column takes the whole sheet. */
  readonly wide = input(false);
  /** The column is as high as the sheet, for content that grows into the room that is left. */
  readonly fills = input(false);

  private readonly panes = inject(ResponsiveWebAppService);
  /** On a wide phone the list and the navigation bar may be there already. */
  protected readonly hasWayBack = computed(() => isNarrow() && !this.showsAll());
  private readonly showsAll = toSignal(
    combineLatest([
      this.panes.showClientSettingsbar$,
      this.panes.showOrgaSettingsSidebar$,
      this.panes.showNavigationbar$,
    ]).pipe(map((panes) => panes.every(Boolean))),
  );

  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // A whole card may go, as that of a deleted device does.
    catchLostFocus(element, () => element.querySelector('h1'));
  }

  /** A narrow window shows the list of pages, be it the user's own or the administration's, or one of the pages. */
  protected showList(): void {
    this.panes.setShowClientSettingsbar(true);
    this.panes.setShowOrgaSidebar(true);
    this.panes.setShowNavigationbar(true);
  }
}
