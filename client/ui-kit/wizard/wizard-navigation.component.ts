/*
 * Draws the row of numbered marks above a wizard's steps. The row takes the list of steps from the
 * WizardService that the wizard provides, and hands each mark a title and a position. The marks
 * read the current index from the same service and work out their own state, so moving on needs no
 * input from the row.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';

import { IconComponent } from '../icon/icon.component';
import { WizardService } from './wizard.service';

/** The mark of one step: a ticked ring when it is finished, ink while it is current, grey before. */
@Component({
  selector: 'app-wizard-navigation-item',
  imports: [IconComponent],
  template: `
    <span class="circle">
      @if (isFinished()) {
        <app-icon icon="check" />
      } @else {
        {{ index() + 1 }}
      }
    </span>
    @if (isSelectable()) {
      <button type="button" (click)="selected.emit()">{{ stepTitle() }}</button>
    } @else {
      {{ stepTitle() }}
    }
  `,
  styleUrl: './wizard-navigation-item.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    role: 'listitem',
    '[class.active]': 'isActive()',
    '[class.finished]': 'isFinished()',
    '[attr.aria-current]': 'isActive() ? "step" : null',
  },
})
export class WizardNavigationItemComponent {
  /** Already translated. */
  readonly stepTitle = input('');
  /**
   * Counts from 0, like the service's index; the mark shows one more.
   */
  readonly index = input.required<number>();
  /** Makes the mark a button. Whether it leads to its step, the host decides. */
  readonly isSelectable = input(false);
  readonly selected = output<void>();

  /**
   * With requireSync, the stream must give a value on subscription, or creating the component
   * throws.
   */
  private readonly current = toSignal(inject(WizardService).currentIndex$, { requireSync: true });
  protected readonly isActive = computed(() => this.current() === this.index());
  /**
   * With the current index at 1, mark 0 is ticked, mark 1 is active and mark 2 still shows its
   * number, 3.
   */
  protected readonly isFinished = computed(() => this.current() > this.index());
}

/**
 * Leaves isSelectable at false, so the titles in this row are plain text and no mark emits
 * selected.
 */
@Component({
  selector: 'app-wizard-navigation',
  imports: [WizardNavigationItemComponent],
  template: `
    <div role="list">
      @for (step of steps(); track step) {
        <app-wizard-navigation-item [stepTitle]="step.stepTitle() ?? ''" [index]="$index" />
      }
    </div>
  `,
  styles: `
    :host {
      flex: none;
      padding: var(--space-5) min(var(--space-12), 6%) var(--space-3);
      border-block-end: 1px solid var(--line);
    }

    div {
      display: flex;
      max-width: 900px;
      margin-inline: auto;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class WizardNavigationComponent {
  /**
   * The template reads each stepTitle as a signal, so a changed title is redrawn without a new
   * list.
   */
  protected readonly steps = toSignal(inject(WizardService).wizardSteps$, { requireSync: true });
}
