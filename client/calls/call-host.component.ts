/*
 * Brings the call services to life and renders the call window, the conference host, the recording
 * controls and, in the shell app, the screen chooser. The engine's observables become signals, and
 * from these the list of shown calls is computed. Conferences are loaded lazily, once `hasBegun`
 * turns true. A call is left when the page is hidden for good or this component is destroyed.
 */
import { ChangeDetectionStrategy, Component, computed, inject, type OnDestroy } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { InternalCallState } from '@core/models/calls/call-state';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { injectAskBeforeEnding } from './ask-before-ending';
import { ConferenceHostComponent } from './conference/conference-host.component';
import { ConferenceUsage } from './conference/conference-usage';
import { ActiveCallService } from './engine/active-call.service';
import { CallHandlingService } from './engine/call-handling.service';
import { CallServerStatusService } from './engine/call-server-status.service';
import { FloatingRecordingComponent } from './screen/floating-recording.component';
import { ScreenCapturerService } from './screen/screen-capturer.service';
import { ScreensharingChooseScreenComponent } from './screen/screensharing-choose-screen.component';
import { CallSoundsService } from './window/call-sounds.service';
import { CallComponent } from './window/call.component';

/** Starts the services of calls, and holds what they show above every signed-in screen. */
@Component({
  selector: 'app-call-host',
  imports: [
    CallComponent,
    ConferenceHostComponent,
    FloatingRecordingComponent,
    ScreensharingChooseScreenComponent,
  ],
  template: `
    <!-- A list, so that each call gets a window of its own. -->
    @for (call of shownCalls(); track call.id) {
      <app-call [call]="call" />
    }
    @defer (when conferences.hasBegun()) {
      <app-conference-host />
    }
    <app-floating-recording />
    @defer (when isShellApp) {
      <app-screensharing-choose-screen />
    }
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(window:pagehide)': 'engine.leave()' },
})
export class CallHostComponent implements OnDestroy {
  protected readonly engine = inject(ActiveCallService);
  protected readonly conferences = inject(ConferenceUsage);
  private readonly capturer = inject(ScreenCapturerService);
  protected readonly isShellApp = inject(ShellBridgeService).isShellApp;

  /**
   * Without an initial value the signal may be undefined until the engine emits, which
   * `shownCalls` treats like having no call.
   */
  private readonly activeCall = toSignal(this.engine.$activeCall);
  private readonly callState = toSignal(this.engine.$callState);
  /**
   * Holds one call at most. While the state is Creating the list is empty, so the window appears
   * only with the next state. A call with another id replaces the entry, and tracking by id then
   * builds a new window rather than reusing the old one.
   */
  protected readonly shownCalls = computed(() => {
    const call = this.activeCall();
    return call && this.callState() !== InternalCallState.Creating ? [call] : [];
  });

  constructor() {
    // They work by themselves from their creation on.
    inject(CallHandlingService);
    // The instance is not kept: injecting it is enough to create it.
    inject(CallServerStatusService);
    inject(CallSoundsService);
    // Both are passed as functions, so that `endsWithPage` is read when it is asked for and not
    // once at construction.
    injectAskBeforeEnding(
      () => this.engine.endsWithPage,
      () => this.engine.leave(),
    );
  }

  /** Nothing may go on capturing without its controls. */
  ngOnDestroy(): void {
    this.engine.leave();
    // The recording is held by another service than the call, so leaving the call needs this
    // second step.
    this.capturer.cancelRecording();
  }
}
