import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
} from '@angular/core';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { injectIsInSight } from '@kit/directives/in-sight';
import { RangeTouchDirective } from '@kit/directives/range-touch.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { TranslatePipe } from '@ngx-translate/core';
import { AudioPlaybackService, type Waveform, WAVEFORM_BARS } from './audio-playback.service';

const FLAT = new Array<number>(WAVEFORM_BARS).fill(0);

function formatTime(time: number): string {
  const [hours, minutes, seconds] = [time / 3600, (time / 60) % 60, time % 60].map(Math.floor);
  const padded = (part: number) => String(part).padStart(2, '0');
  return `${hours ? `${hours}:${padded(minutes)}` : minutes}:${padded(seconds)}`;
}

/** The controls of an audio file. The playing itself is the service's, so that it survives this row. */
@Component({
  selector: 'app-audio-player',
  imports: [IconComponent, RangeTouchDirective, TranslatePipe],
  template: `
    @let action = audioPlaying() ? 'dashboard.chats.chat.file.pause' : 'dashboard.chats.chat.file.play';
    <button
      type="button"
      [attr.aria-label]="action | translate: { name: name() }"
      [disabled]="!address()"
      (click)="toggleAudioPlayback(!audioPlaying())"
    >
      <app-icon [icon]="audioPlaying() ? 'pause' : 'play'" />
    </button>
    <div class="wave">
      @for (peak of peaks(); track $index) {
        <i [class.played]="$index < playedBars()" [style.height.%]="peak * 100"></i>
      }
      <input
        appRangeTouch
        type="range"
        min="0"
        step="any"
        [max]="duration()"
        [value]="currentTime()"
        [disabled]="!duration()"
        [attr.aria-label]="'dashboard.chats.chat.file.position' | translate"
        [attr.aria-valuetext]="times()"
        (input)="seek($event)"
        (dblclick)="toggleAudioPlayback(false)"
      />
    </div>
    <span class="times">{{ times() }}</span>
  `,
  styleUrl: './audio-player.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { dir: 'ltr', role: 'group', '[title]': 'name()', '[attr.aria-label]': 'name()' },
})
export class AudioPlayerComponent {
  readonly file = input.required<CloudFile>();
  readonly chat = input<Chat | null>(null);
  /** The file's name as it is shown. */
  readonly name = input('');
  private readonly playback = inject(AudioPlaybackService);
  private readonly isInSight = injectIsInSight();

  protected readonly address = computed(() => this.file().downloadUrl);
  private readonly waveform = linkedSignal<string, Waveform | null>({
    source: this.address,
    computation: () => null,
  });
  private readonly isCurrent = computed(() => this.playback.current() === this.address());
  protected readonly audioPlaying = computed(() => this.isCurrent() && this.playback.isPlaying());
  protected readonly currentTime = computed(() => (this.isCurrent() ? this.playback.currentTime() : 0));
  protected readonly duration = computed(
    () => this.waveform()?.duration ?? (this.isCurrent() ? this.playback.duration() : 0),
  );
  protected readonly peaks = computed(() => this.waveform()?.peaks ?? FLAT);
  protected readonly playedBars = computed(() => (this.currentTime() / this.duration()) * WAVEFORM_BARS);
  protected readonly times = computed(
    () => `${formatTime(this.currentTime())} / ${this.duration() ? formatTime(this.duration()) : '–:––'}`,
  );

  constructor() {
    effect((onCleanup) => {
      if (!this.isInSight() || !this.address() || this.waveform()) return;
      const aborter = new AbortController();
      onCleanup(() => aborter.abort());
      void this.playback.waveformOf(this.file(), this.chat(), aborter.signal).then((waveform) => {
        if (!aborter.signal.aborted) this.waveform.set(waveform);
      });
    });
  }

  protected toggleAudioPlayback(play: boolean): void {
    if (play) void this.playback.play(this.file(), this.chat());
    else if (this.isCurrent()) this.playback.pause();
  }

  protected seek({ target }: Event): void {
    void this.playback.play(this.file(), this.chat(), (target as HTMLInputElement).valueAsNumber);
  }
}
