/*
 * Shows a participant's connection quality as a coloured badge with up to four bars. The quality
 * is followed as a signal and picks one entry of a fixed table, from which the bars, the colour,
 * the label and the visibility are all derived. The parent can force the badge to show; otherwise
 * only a poor or lost connection does.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { createConnectionQualityObserver } from '@livekit/components-core';
import { TranslatePipe } from '@ngx-translate/core';
import type { ConnectionQuality, Participant } from 'livekit-client';
import { follow } from '../media/participant-signals';

/**
 * In pixels, shortest first, as a status takes its bars from the front. The template tracks the
 * bars by height, so the values must differ from each other.
 */
const BAR_HEIGHTS = [5, 8, 12, 16];

/**
 * Keyed by the enum's string values, so the compiler demands an entry for each quality. An entry
 * with 0 bars makes the template show a question mark.
 */
const STATUSES: Record<`${ConnectionQuality}`, { bars: number; color: string; text: string }> = {
  excellent: { bars: 4, color: 'var(--success)', text: 'dashboard.conference.quality.excellent' },
  good: { bars: 3, color: 'var(--success)', text: 'dashboard.conference.quality.good' },
  poor: { bars: 2, color: 'var(--attention)', text: 'dashboard.conference.quality.poor' },
  lost: { bars: 1, color: 'var(--danger)', text: 'dashboard.conference.quality.lost' },
  unknown: { bars: 0, color: 'var(--text)', text: 'dashboard.conference.quality.unknown' },
};

/** The quality of a participant's connection. A bad one always shows. */
@Component({
  selector: 'app-connection-status-indicator',
  imports: [TranslatePipe],
  template: `
    @if (visible()) {
      <span role="img" [style.background]="status().color" [attr.aria-label]="status().text | translate">
        @for (height of bars(); track height) {
          <i [style.height.px]="height"></i>
        } @empty {
          ?
        }
      </span>
    }
  `,
  styles: `
    span {
      display: flex;
      align-items: flex-end;
      justify-content: center;
      gap: 2px;
      width: 28px;
      height: 28px;
      padding-block-end: 6px;
      border-radius: var(--radius-m);
      color: var(--sheet);
      font: var(--type-meta);
      font-weight: 700;
    }

    i {
      width: 3px;
      border-radius: 1px;
      background: var(--sheet);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ConnectionStatusIndicatorComponent {
  readonly participant = input.required<Participant>();
  readonly forceShow = input(false);

  private readonly connectionQuality = follow(this.participant, createConnectionQualityObserver);
  /**
   * Counts as unknown as long as the observer has given no value.
   */
  protected readonly status = computed(() => STATUSES[this.connectionQuality() ?? 'unknown']);
  /**
   * A poor connection has 2 bars, with heights 5 and 8.
   */
  protected readonly bars = computed(() => BAR_HEIGHTS.slice(0, this.status().bars));
  /**
   * Compares by identity, which works because the status is the table's own object; a copy would
   * not match. An unknown quality stays hidden unless forced.
   */
  protected readonly visible = computed(
    () => this.forceShow() || [STATUSES.poor, STATUSES.lost].includes(this.status()),
  );
}
