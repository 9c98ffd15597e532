import {
  ApplicationRef,
  ChangeDetectionStrategy,
  Component,
  ElementRef,
  inject,
  model,
  signal,
} from '@angular/core';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { QuickAccessOverlayComponent } from './quick-access-overlay.component';

/** Binds Ctrl+K, or Cmd+K on macOS, to the search for chats, views and users. */
@Component({
  selector: 'app-quick-access',
  imports: [DIALOG_PARTS, QuickAccessOverlayComponent],
  template: `
    @defer (when open(); on idle) {
      @if (open()) {
        <app-quick-access-overlay [isMacOS]="isMacOS" [(searchVal)]="searchVal" (closed)="close()" />
      }
    } @placeholder {
      <!-- Takes the keys until the search is there: a name must not go on in a message. -->
      @if (open()) {
        <app-modal (close)="close()">
          <app-modal-head>{{ 'dashboard.quickAccess.title' | translate }}</app-modal-head>
        </app-modal>
      }
    }
  `,
  styles: ':host { display: none; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(document:keydown)': 'onKey($event)' },
})
export class QuickAccessComponent {
  readonly open = model(false);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly app = inject(ApplicationRef);

  protected readonly isMacOS =
    inject(ShellBridgeService).shellBridge?.isDarwin() ??
    !!inject(BrowserSupportService).os?.startsWith('macOS');
  /** Kept when the shortcut closes the search. */
  protected readonly searchVal = signal('');

  protected onKey(event: KeyboardEvent): void {
    if (!(this.isMacOS ? event.metaKey : event.ctrlKey) || event.shiftKey || event.altKey) return;
    // A keyboard without Latin letters has the shortcut in the same place.
    const isK = /^[a-z]$/i.test(event.key) ? event.key.toLowerCase() === 'k' : event.code === 'KeyK';
    if (!isK) return;
    event.preventDefault();
    // Behind a dialog or a print page, a result would take their screen away, and with it what was typed.
    const isCovered = !this.open() && this.element.closest('[inert], [hidden]');
    if (event.repeat || isCovered) return;
    this.open.update((isOpen) => !isOpen);
    // At once, as the next letter is meant for it.
    this.app.tick();
  }

  protected close(): void {
    this.open.set(false);
    this.searchVal.set('');
  }
}
