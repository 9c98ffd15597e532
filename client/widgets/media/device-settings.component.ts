/*
 * Lets the user try out and store a camera, a speaker and a microphone. On creation it probes for
 * call support, asks for permission and then lists the devices; a later change of devices repeats
 * only the listing. Edits collect in the signals choice and outputVolumes, which feed the test
 * tone at once, and reach the session only through save.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import {
  Browser,
  BrowserSupportService,
  type MediaDeviceLists,
  type WebRTCSupport,
} from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import type { PreferredDevices } from '@core/session/ui-settings';
import { ButtonComponent } from '@kit/button/button.component';
import { RangeTouchDirective } from '@kit/directives/range-touch.directive';
import { CardComponent } from '@kit/panels/card.component';
import { SelectBoxComponent } from '@kit/selection/select-box.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { CameraPreviewComponent } from './camera-preview.component';
import { LevelMeterComponent } from './level-meter.component';
import { routeSound, soundFile, SpeakerService, volumeOf } from './speaker';

/**
 * The keys that isChanged compares between the current and the stored choice.
 */
const kinds = ['audioInputId', 'videoInputId', 'audioOutputId'] as const;

const optionsOf = (devices: MediaDeviceInfo[] = []) =>
  devices.map(({ deviceId, label }) => ({ value: deviceId, text: label }));

/**
 * The choice of camera, speaker and microphone, with preview, test tone, level meter and the button that saves it.
 * Projected content, such as a further card, stands before that button.
 */
@Component({
  selector: 'app-device-settings',
  imports: [
    ButtonComponent,
    CameraPreviewComponent,
    CardComponent,
    LevelMeterComponent,
    RangeTouchDirective,
    SelectBoxComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './device-settings.component.html',
  styles: `
    :host,
    .controls {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-4);
    }

    .controls {
      gap: var(--space-3);
    }

    label {
      display: grid;
    }

    input {
      height: var(--target-min);
      margin: 0;
      accent-color: var(--action);
    }

    .probing {
      display: flex;
      align-items: center;
      gap: var(--space-3);
    }

    .tone {
      justify-self: start;
    }

    .save {
      justify-self: end;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DeviceSettingsComponent {
  /** The projected content has something to save, too. */
  readonly hasOtherChanges = input(false);
  /** The devices that were just stored. */
  readonly saved = output<PreferredDevices>();
  private readonly session = inject(TolvarinService);
  private readonly support = inject(BrowserSupportService);
  private readonly speakers = inject(SpeakerService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly isShell = this.support.browser === Browser.ShellApp;
  /** Undefined until probed; null where calls are not possible. */
  protected readonly webRTCSupport = signal<WebRTCSupport | null | undefined>(undefined);
  private readonly devices = signal<MediaDeviceLists | null>(null);
  protected readonly cameraOptions = computed(() => optionsOf(this.devices()?.videoInputs));
  protected readonly speakerOptions = computed(() => optionsOf(this.devices()?.audioOutputs));
  protected readonly microphoneOptions = computed(() => optionsOf(this.devices()?.audioInputs));
  /**
   * A copy of what the session holds, kept as a signal so that isChanged is calculated again when
   * save refreshes it.
   */
  private readonly preferredDevices = signal(this.session.preferredDevices);
  protected readonly choice = signal<PreferredDevices>({
    audioInputId: null,
    videoInputId: null,
    audioOutputId: null,
  });
  private readonly outputVolumes = signal(this.session.outputVolumes);
  private readonly wasTouched = signal(false);
  /**
   * Volumes are kept by speaker, so choosing another speaker also brings up the volume that
   * belongs to it.
   */
  private readonly speakerId = computed(() => this.choice().audioOutputId ?? '');
  protected readonly volume = computed(() => volumeOf(this.outputVolumes(), this.speakerId()));
  /** By the user. Where nothing is stored yet, the devices that were found can be saved as well. */
  readonly isEdited = computed(() => this.hasOtherChanges() || this.wasTouched());
  /**
   * True after an edit, or when the listed devices differ from the stored ones. If no camera is
   * stored and the listing yields 'cam1', it can be saved without a click. Before the devices are
   * listed, the empty choice is not compared.
   */
  protected readonly isChanged = computed(
    () =>
      this.isEdited() ||
      (!!this.devices() && kinds.some((kind) => this.choice()[kind] !== this.preferredDevices()[kind])),
  );
  private readonly tone = new Audio(soundFile('end'));

  constructor() {
    // Runs on without being awaited, and turns failures of the support service into null itself.
    void this.probe();
    this.support.onDeviceChange$.pipe(takeUntilDestroyed()).subscribe(() => void this.initDevices());
    // The audio element is not part of the template, so it would play on after the component is
    // gone.
    this.lifetime.onDestroy(() => this.tone.pause());
  }

  protected choose(kind: keyof PreferredDevices, deviceId: string): void {
    this.choice.update((choice) => ({ ...choice, [kind]: deviceId }));
    this.wasTouched.set(true);
  }

  protected setOutputVolume(volume: number): void {
    this.outputVolumes.update((volumes) => ({ ...volumes, [this.speakerId()]: volume }));
    this.wasTouched.set(true);
  }

  protected async playTestSound(): Promise<void> {
    // Uses the current choice and volume, so that a speaker can be heard before it is saved. The
    // routing is awaited so that the tone does not start on the previous device.
    await routeSound(this.tone, this.speakerId(), this.volume());
    // A second click starts the tone from the beginning.
    this.tone.currentTime = 0;
    // The browser rejects play() when it blocks the sound or when a pause interrupts it, as on
    // destruction. Neither needs a message.
    await this.tone.play().catch(() => undefined);
  }

  protected save(): void {
    // Without a list of devices nothing was chosen, and the stored choice stays.
    if (this.devices()) this.session.preferredDevices = this.choice();
    // Volumes are stored even without a list of devices. The session is written before the speaker
    // service and the listeners of saved are told, so that they find the new values there.
    this.session.outputVolumes = this.outputVolumes();
    // Without this the comparison in isChanged would still use the old devices.
    this.preferredDevices.set(this.session.preferredDevices);
    this.wasTouched.set(false);
    this.speakers.choiceSaved();
    this.saved.emit(this.session.preferredDevices);
  }

  private async probe(): Promise<void> {
    // A failed probe counts as no support and ends in null, the state for calls that are not
    // possible.
    const found = await this.support.getWebRTCSupport().catch(() => null);
    if (!found?.isWebRTCSupported || !this.support.isVoipAvailable) return this.webRTCSupport.set(null);
    this.webRTCSupport.set(found);
    // The component may have been closed during the probe, and the user should not be asked for
    // permission after that.
    if (this.lifetime.destroyed) return;
    const granted = await this.support
      .askForPermissionsAndReload(found.hasMicrophone, found.hasWebcam)
      .catch(() => null);
    // Without an answer the support found before stays in place, but no devices are listed from
    // here.
    if (!granted) return;
    this.webRTCSupport.set(granted);
    await this.initDevices();
  }

  /** Choices that were not saved give way to the saved ones, or to the first device of each kind. */
  private async initDevices(): Promise<void> {
    // A change of devices can be reported before the probe has finished, or where calls are not
    // possible. Nothing is listed then.
    if (!this.webRTCSupport()) return;
    const devices = await this.support.getDevices().catch(() => null);
    // A failed listing keeps the previous lists and choice.
    if (!devices) return;
    this.devices.set(devices);
    // A kind without a device becomes null, never undefined, so that it compares equal to a stored
    // null.
    this.choice.set({
      audioInputId: devices.audioInputId || null,
      videoInputId: devices.videoInputId || null,
      audioOutputId: devices.audioOutputId || null,
    });
  }
}
