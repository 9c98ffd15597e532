/*
 * Lists the steps of key generation and marks those that are done, beside a moving row of binary
 * digits. The parent owns the subject with the steps, and the template subscribes to it through
 * the async pipe. The digits are random decoration on a timer of their own and say nothing about
 * progress.
 */
import { AsyncPipe } from '@angular/common';
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, signal } from '@angular/core';
import { KEY_GENERATION_STEP_TEXTS, type KeyGenerationProgress } from '@crypto/encryption-records';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';
import type { BehaviorSubject } from 'rxjs';

const TICK_MS = 200;

/** Shows how far the making of keys has come. */
@Component({
  selector: 'app-key-generation-progress',
  imports: [AsyncPipe, IconComponent, TranslatePipe],
  template: `
    <div class="drawing" aria-hidden="true">
      <app-icon icon="keyProgress" /><span>{{ animationText() }}</span>
    </div>
    <p>
      <b>{{ 'shared.components.keygeneration.desc1' | translate }}</b>
      {{ 'shared.components.keygeneration.desc2' | translate }}
    </p>
    <ul aria-live="polite">
      @for (entry of steps() | async; track entry.step) {
        <li [class.done]="entry.done">
          <app-icon [icon]="entry.done ? 'check' : 'vector'" />
          {{ stepTextMap[entry.step] | translate }}
        </li>
      }
    </ul>
  `,
  styleUrl: './key-generation-progress.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class KeyGenerationProgressComponent {
  /**
   * Each emission carries the whole list, and rows are matched by `step`, so a step should occur
   * once in it.
   */
  readonly steps = input.required<BehaviorSubject<KeyGenerationProgress[]>>();

  protected readonly animationText = signal('0101101001');
  protected readonly stepTextMap = KEY_GENERATION_STEP_TEXTS;

  constructor() {
    this.playAnimation();
  }

  /**
   * Must be called during construction, because `inject` below works only in an injection context.
   */
  private playAnimation(): void {
    // Leaves the first digits standing and starts no timer for users who prefer less motion.
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    // Drops the first digit and adds one at the end, so "0101101001" may become "1011010011" and
    // the length stays 10.
    const timer = setInterval(
      () => this.animationText.update((text) => text.slice(1) + (Math.random() < 0.5 ? '0' : '1')),
      TICK_MS,
    );
    // Without this the interval would outlive the component.
    inject(DestroyRef).onDestroy(() => clearInterval(timer));
  }
}
