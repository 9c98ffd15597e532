/*
 * Shows the storage browser without a chat, which makes it open the user's own files, and turns
 * horizontal swipes into pane changes. A swipe first hides the pane open on one side and shows the
 * opposite one only when there was nothing to hide.
 */
import { ChangeDetectionStrategy, Component, inject, type OnDestroy } from '@angular/core';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { CloudComponent } from './cloud.component';
import { FileAndFolderService } from './file-and-folder.service';

/** The user's own storage as an area of the client. */
@Component({
  selector: 'app-cloud-page',
  imports: [CloudComponent, TouchHandlerDirective],
  template: `
    <div
      class="sheet"
      appTouchHandler
      [disableDefaultCtxMenu]="false"
      (onLeftSwipe)="swipeLeft()"
      (onRightSwipe)="swipeRight()"
    >
      <app-cloud class="keeps-rows" />
    </div>
  `,
  styles: `
    :host {
      display: contents;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CloudPageComponent implements OnDestroy {
  private readonly storage = inject(FileAndFolderService);
  private readonly panes = inject(ResponsiveWebAppService);

  ngOnDestroy(): void {
    // The active file is kept in the store and would outlive the page. Clearing it also closes the
    // details sidebar if that is showing.
    this.storage.setActiveFile(null);
  }

  /**
   * With both panes hidden, one left swipe shows the right sidebar and a right swipe then hides it
   * again.
   */
  protected swipeLeft(): void {
    if (this.panes.showNavigationbar$.value) this.panes.setShowNavigationbar(false);
    else this.panes.setShowRightSidebar(true);
  }

  protected swipeRight(): void {
    if (this.panes.showRightSidebar$.value) this.panes.setShowRightSidebar(false);
    else this.panes.setShowNavigationbar(true);
  }
}
