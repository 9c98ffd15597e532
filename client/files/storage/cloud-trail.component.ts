/*
 * Draws the path from the root to the open folder as buttons, and swaps it for a single menu
 * button when the row is wider than the space it gets. The path, tab and search term come from the
 * shared storage service, and a click only asks that service to change folder; the new trail then
 * flows back through the signals. A resize observer decides between the two forms by comparing the
 * width of the full row with that of the host.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { IconComponent } from '@kit/icon/icon.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { TranslatePipe } from '@ngx-translate/core';
import { FileAndFolderService } from './file-and-folder.service';

/** The path to the open folder. Where it does not fit, it collapses into a menu. */
@Component({
  selector: 'app-cloud-trail',
  imports: [IconComponent, MenuComponent, MenuDirective, MenuItemComponent, TranslatePipe],
  template: `
    @let rootName =
      (sidebarMode()
        ? 'dashboard.cloud.cloudHead.root.description'
        : 'dashboard.cloud.cloudHead.tabs.' + activeTab()
      ) | translate;
    <nav [attr.aria-label]="'dashboard.cloud.cloudHead.path' | translate">
      <div #full class="full" [class.measured-only]="isCollapsed()">
        <button
          type="button"
          [attr.aria-label]="rootName"
          [attr.aria-current]="breadcrumbs().length || searchTerm() ? null : 'location'"
          (click)="storage.changeFolder(0)"
        >
          @if (sidebarMode()) {
            <app-icon icon="cloud" />
          } @else {
            {{ rootName }}
          }
        </button>
        @if (searchTerm() && !sidebarMode()) {
          <app-icon class="arrow" icon="thinArrowRight" />
          <span aria-current="location">{{ 'dashboard.cloud.cloudHead.search.title' | translate }}</span>
        } @else {
          @for (entry of breadcrumbs(); track entry.id) {
            <app-icon class="arrow" icon="thinArrowRight" />
            @if ($last) {
              <span aria-current="location"
                ><bdi>{{ entry.name }}</bdi></span
              >
            } @else {
              <button type="button" (click)="storage.changeFolder(entry.id)">
                <bdi>{{ entry.name }}</bdi>
              </button>
            }
          }
        }
      </div>
      @if (isCollapsed()) {
        <button type="button" class="collapsed" aria-current="location" [appMenu]="menu">
          <bdi class="cut">{{ breadcrumbs().at(-1)?.name ?? rootName }}</bdi>
          <app-icon class="arrow" icon="arrowDown" />
        </button>
      }
    </nav>
    <app-menu #menu>
      @for (entry of breadcrumbs(); track entry.id) {
        <app-menu-item (action)="storage.changeFolder(entry.id)"
          ><bdi>{{ entry.name }}</bdi></app-menu-item
        >
      }
      <app-menu-item (action)="storage.changeFolder(0)">{{
        'dashboard.cloud.cloudHead.root.description' | translate
      }}</app-menu-item>
    </app-menu>
  `,
  styles: `
    :host {
      position: relative;
      flex: 1;
      min-width: 0;
      overflow: clip;
      overflow-clip-margin: 4px;
      font: var(--type-heading);
      white-space: nowrap;
    }

    .full {
      display: flex;
      align-items: center;
      width: max-content;
    }

    .measured-only {
      position: absolute;
      visibility: hidden;
    }

    button,
    span {
      display: flex;
      align-items: center;
      gap: var(--space-1);
      min-height: var(--target-min);
      padding-inline: var(--space-2);
      border-radius: var(--radius-m);
    }

    button:not([aria-current]) {
      color: var(--text-faint);
      font-weight: 450;
    }

    button:hover {
      background: var(--hover);
      color: var(--text);
    }

    .collapsed {
      max-width: 100%;
    }

    .arrow {
      flex: none;
      width: 16px;
      height: 16px;
      color: var(--icon-faint);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CloudTrailComponent {
  /** The root is an icon rather than the name of the tab. */
  readonly sidebarMode = input(false);
  /**
   * The template calls this directly. Folder id 0 stands for the root, which is not part of the
   * breadcrumbs and so has its own button and menu entry.
   */
  protected readonly storage = inject(FileAndFolderService);

  /**
   * The three sources are BehaviorSubjects, which emit on subscription. That is what requireSync
   * demands: the signals have a value from the first render and never yield undefined, whereas a
   * source that emits later would throw here.
   */
  protected readonly breadcrumbs = toSignal(this.storage.parentFolders$, { requireSync: true });
  /**
   * Its value is the last part of a translation key, so the personal tab reads
   * 'dashboard.cloud.cloudHead.tabs.personal_files'. A new tab value needs a matching text.
   */
  protected readonly activeTab = toSignal(this.storage.activeTab$, { requireSync: true });
  /**
   * While this is not empty, the full row shows a search label instead of the folders, except in
   * sidebar mode, where the folders stay.
   */
  protected readonly searchTerm = toSignal(this.storage.searchTermChanged, { requireSync: true });
  protected readonly isCollapsed = signal(false);
  /**
   * The full row stays in the DOM when collapsed, hidden and out of the flow, because its width is
   * still needed to notice when it fits again. Its max-content width does not depend on the host,
   * so collapsing does not alter the measurement and the two forms cannot alternate endlessly.
   */
  private readonly full = viewChild.required<ElementRef<HTMLElement>>('full');

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // A row of 420 pixels in a host of 300 collapses; once the host reaches 420 the row returns,
    // since an equal width still fits.
    const sizes = new ResizeObserver(() =>
      this.isCollapsed.set(this.full().nativeElement.offsetWidth > host.clientWidth),
    );
    // The required view child can be read only once the view exists, hence the wait for the first
    // render. Both elements are observed because either can change alone: the host with the
    // layout, the row with a longer path or another language.
    afterNextRender(() => [host, this.full().nativeElement].forEach((element) => sizes.observe(element)));
    inject(DestroyRef).onDestroy(() => sizes.disconnect());
  }
}
