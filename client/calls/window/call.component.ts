/*
 * Turns the engine's streams into signals, from which the texts, the duration and the usable
 * controls are computed for the template. Minimising runs through the engine as well: an effect
 * follows its $minimized state and shows the floating template in a window. Remote media arrive as
 * events and are kept apart by kind.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  inject,
  input,
  signal,
  type TemplateRef,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { InternalCallState } from '@core/models/calls/call-state';
import { IconComponent } from '@kit/icon/icon.component';
import { FloatingWindowService } from '@kit/window/floating-window.service';
import { TranslatePipe } from '@ngx-translate/core';
import { map, timer } from 'rxjs';
import { SpeakerDirective } from '@widgets/media/speaker';
import { CallControlComponent } from '../call-control.component';
import { elapsedTime } from '../elapsed-time';
import { ActiveCallService } from '../engine/active-call.service';
import type { Call } from '../engine/call';
import { CallReaction, CallType } from '../engine/call-enums';
import { PartnerVideoComponent } from './partner-video.component';
import { VoipModalComponent } from './voip-modal.component';

const { Connected, Connecting, Disconnected, Initialising, Occupied, Ringing } = InternalCallState;

const WINDOW_ID = 'call';

/** Until then, a press was meant for what lay there before the call came. */
const NOTICING_MS = 500;

/**
 * States left out, such as Connected, have no text, so statusText is undefined for them.
 */
const statusTexts: Partial<Record<InternalCallState, string>> = {
  [Initialising]: 'shared.components.call.isCalled',
  [Ringing]: 'shared.components.call.ringing',
  [Connecting]: 'shared.components.call.connecting',
  [Disconnected]: 'shared.components.call.disconected',
  [Occupied]: 'shared.components.call.occupied',
};

/** What the user sees and hears of one call. It mirrors the engine, and hands the user's choices back to it. */
@Component({
  selector: 'app-call',
  imports: [
    CallControlComponent,
    IconComponent,
    NgTemplateOutlet,
    PartnerVideoComponent,
    SpeakerDirective,
    TranslatePipe,
    VoipModalComponent,
  ],
  templateUrl: './call.component.html',
  styleUrl: './call.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CallComponent {
  /**
   * A required input throws when read before it is bound, so the constructor must not read it
   * directly; the computed signals read it only when they are used.
   */
  readonly call = input.required<Call>();
  protected readonly engine = inject(ActiveCallService);
  private readonly floatingContent = viewChild.required<TemplateRef<void>>('floating');

  protected readonly reactions = CallReaction;
  /**
   * With requireSync, toSignal throws unless the stream emits on subscribing. The engine's streams
   * used this way must therefore hold a current value, and in return these signals need no initial
   * one.
   */
  private readonly callState = toSignal(this.engine.$callState, { requireSync: true });
  private readonly seconds = toSignal(this.engine.$callDuration, { requireSync: true });
  protected readonly isMuted = toSignal(this.engine.$audioIsMuted, { requireSync: true });
  protected readonly isVideoStopped = toSignal(this.engine.$videoIsStopped, { requireSync: true });
  protected readonly isMinimized = toSignal(this.engine.$minimized, { requireSync: true });
  protected readonly localStream = toSignal(this.engine.$localMediaStream, { requireSync: true });
  protected readonly remoteAudio = signal<MediaStream | null>(null);
  protected readonly remoteVideo = signal<MediaStream | null>(null);

  protected readonly isVideo = computed(() => this.call().type === CallType.Video);
  protected readonly isConnected = computed(() => this.callState() === Connected);
  /**
   * An incoming call that has not been answered yet. Initialising counts as well, although
   * mayAnswer is still false then.
   */
  protected readonly isRingingHere = computed(
    () => !this.call().isOutgoing && [Initialising, Ringing].includes(this.callState()),
  );
  /**
   * A timer emits later, so this needs an initial value. It turns true once, 500 ms after the
   * component was created, and stays so.
   */
  protected readonly isSeen = toSignal(timer(NOTICING_MS).pipe(map(() => true)), { initialValue: false });
  /** There is nothing to answer before the caller's offer has come. */
  protected readonly mayAnswer = computed(() => this.callState() === Ringing);
  /**
   * An incoming video call shows no picture while it rings; an outgoing one does from the start.
   */
  protected readonly showsVideo = computed(() => this.isVideo() && !this.isRingingHere());
  /**
   * The caller can mute at any time, the called user only once connected.
   */
  protected readonly muteDisabled = computed(() => !this.call().isOutgoing && !this.isConnected());
  /**
   * A missing duration counts as 0 seconds. 3,599 gives 59:59, and 3,600 gives 1:00:00.
   */
  protected readonly duration = computed(() => elapsedTime(this.seconds() ?? 0));
  protected readonly statusText = computed(() => {
    // While an incoming call rings, the text names its kind instead of its state. After that the
    // state decides, for instance on the text for Connecting.
    if (!this.isRingingHere()) return statusTexts[this.callState()];
    return this.isVideo() ? 'shared.components.call.videoCalling' : 'shared.components.call.calling';
  });

  constructor() {
    this.engine.$remoteMediaStreamReceived.pipe(takeUntilDestroyed()).subscribe((media) => {
      // An empty emission leaves the streams as they are. Otherwise only the stream of the same
      // kind is replaced, so audio stays when video arrives.
      if (media) (media.kind === CallType.Video ? this.remoteVideo : this.remoteAudio).set(media.stream);
    });
    const windows = inject(FloatingWindowService);
    effect((onCleanup) => {
      if (!this.isMinimized()) return;
      // The callback just tells the engine. The window closes because the changed state runs the
      // effect again, and with it the cleanup.
      windows.displayWindow(this.floatingContent(), WINDOW_ID, () => this.engine.$minimized.next(false));
      // Destroying the component triggers this too, so the window doesn't outlive the call's view.
      onCleanup(() => windows.closeWindow(WINDOW_ID));
    });
  }
}
