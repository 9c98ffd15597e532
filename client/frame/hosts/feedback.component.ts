import { ChangeDetectionStrategy, Component, effect, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { type Feedback, FeedbackService } from '@core/services/feedback.service';
import { IconComponent } from '@kit/icon/icon.component';

const SLIDE_MS = 300;
/** For a bar that stays longer, such as the offer of an update, the page makes room. */
const LONGEST_COVER_MS = 60_000;

/** The bar across the top of the window: connection notices and short confirmations. */
@Component({
  selector: 'app-feedback',
  imports: [IconComponent],
  template: `
    <button
      type="button"
      [class]="type()"
      [class.visible]="visible()"
      [inert]="!visible()"
      (click)="onClick()"
    >
      @if (type() === 'success') {
        <app-icon icon="done" />
      }
      <span>{{ text() }}</span>
    </button>
  `,
  styleUrl: './feedback.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  // Not every screen reader speaks a status that enters the page together with its text.
  host: { role: 'status' },
})
export class FeedbackComponent {
  private readonly service = inject(FeedbackService);

  protected readonly visible = signal(false);
  protected readonly type = signal('');
  protected readonly text = signal('');
  private readonly isLasting = signal(false);
  private callback?: () => void;
  /** The next step of the feedback on display; a new feedback cancels it. */
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    this.service.feedback$
      .pipe(takeUntilDestroyed())
      .subscribe((feedback) => (feedback ? this.show(feedback) : this.dismiss()));
    effect(() => {
      const { classList } = document.documentElement;
      classList.toggle('has-bar', this.visible());
      classList.toggle('has-lasting-bar', this.visible() && this.isLasting());
    });
  }

  protected onClick(): void {
    this.dismiss();
    this.service.clear();
  }

  private show({ type, text, milliseconds, callback }: Feedback): void {
    this.type.set(type);
    this.text.set(text);
    this.callback = callback;
    this.isLasting.set(milliseconds > LONGEST_COVER_MS);
    this.visible.set(true);
    this.next(() => this.runOut(), milliseconds);
  }

  private runOut(): void {
    // Only somebody who dismissed the bar has answered it.
    this.callback = undefined;
    this.visible.set(false);
    this.next(() => {
      this.empty();
      this.service.clear();
    });
  }

  private dismiss(): void {
    const { callback } = this;
    this.callback = undefined;
    this.visible.set(false);
    this.next(() => this.empty());
    callback?.();
  }

  private empty(): void {
    this.type.set('');
    this.text.set('');
  }

  private next(step: () => void, after = SLIDE_MS): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(step, after);
  }
}
