import { CdkTrapFocus } from '@angular/cdk/a11y';
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  DOCUMENT,
  ElementRef,
  effect,
  inject,
  Injector,
  input,
  model,
  viewChild,
} from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';
import { injectBackLayer } from '../overlay/back-layers';
import { rememberFocus } from '../overlay/focus-return';
import { blockPageBehind } from '../overlay/modal-layers';
import { FormCare, provideDialogCare } from './form-care';

let lastId = 0;

/** A layer over the whole window for a large form or a wizard. */
@Component({
  selector: 'app-fullscreen-modal',
  imports: [CdkTrapFocus, IconComponent, TranslatePipe],
  template: `
    @if (visible()) {
      <div
        #layer
        class="layer"
        role="dialog"
        aria-modal="true"
        cdkTrapFocus
        (input)="form.onInput($event)"
        animate.enter="fade-enter"
        animate.leave="fade-leave"
      >
        <div class="column"><ng-content /></div>
        @if (allowClose()) {
          <app-icon
            class="close"
            icon="close"
            [hasButtonBehaviour]="true"
            [ariaLable]="'label.closeModal' | translate"
            (click)="leave()"
          />
        }
      </div>
    }
  `,
  styleUrl: './fullscreen-modal.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [provideDialogCare()],
  host: { '(document:keydown.escape)': 'onEscape($event)' },
})
export class FullscreenModalComponent {
  readonly allowClose = input(true);
  readonly visible = model(true);

  protected readonly form = inject(FormCare);
  private readonly document = inject(DOCUMENT);
  private readonly injector = inject(Injector);
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private readonly layer = viewChild<ElementRef<HTMLElement>>('layer');
  private readonly trap = viewChild(CdkTrapFocus);
  private returnFocus?: (inside: Element) => void;

  constructor() {
    injectBackLayer(this.visible, () => this.leave());
    // Runs before the layer is drawn, whose content may take the focus at once.
    effect(() => {
      if (this.visible()) this.returnFocus = rememberFocus(this.document);
    });
    effect((onCleanup) => {
      const layer = this.layer()?.nativeElement;
      if (!layer) return;
      this.nameAfterHeading(layer);
      const releasePage = blockPageBehind(this.host);
      // The last phase: the content may want the focus elsewhere, and takes it as it is drawn.
      const read = () =>
        layer.contains(this.document.activeElement) || this.trap()?.focusTrap.focusInitialElement();
      afterNextRender({ read }, { injector: this.injector });
      // Not by the trap itself: it would take the focus from the chat that was chosen here.
      onCleanup(() => {
        releasePage();
        this.returnFocus?.(layer);
      });
    });
  }

  /** Buttons of the content call this, too, so that it asks before typed text is lost. */
  leave(): void {
    if (this.allowClose()) this.form.leave(() => this.visible.set(false));
  }

  /** The title is the host's: the first heading in the layer. */
  private nameAfterHeading(layer: HTMLElement): void {
    const heading = layer.querySelector('h1, h2');
    if (!heading) return;
    heading.id ||= `layer-title-${++lastId}`;
    layer.setAttribute('aria-labelledby', heading.id);
  }

  /** Leaves the key to others: every layer reacts to the same press, unless a menu or dialog has used it up. */
  protected onEscape(event: Event): void {
    if (!event.defaultPrevented) this.leave();
  }
}
