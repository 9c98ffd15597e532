/*
 * Leads the user through the question whether a login request is theirs, as a dialog with several
 * steps. The parent hands in the request and hears the answer through outputs; this component
 * keeps just the state of the dialog. Time and map position are derived from the request, and the
 * step goes back to the first one when another request takes its place, so one instance can serve
 * several requests in turn.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import type { AuthRequest } from '@e2ee/own-devices/auth-records';
import { EmojiSasComponent } from '@kit/keys/emoji-sas.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { coordinatesOf } from '@widgets/maps/coordinates';
import { MapboxComponent } from '@widgets/maps/mapbox.component';
import dayjs from 'dayjs';
import { UnknownLoginComponent } from './unknown-login.component';

enum VerificationSteps {
  Info,
  NotUserRequest,
  EmojieSAS,
  NoMatch,
}

/**
 * Keyed by step, so a step added to the enum needs its title here as well.
 */
const TITLES = {
  [VerificationSteps.Info]: 'dashboard.authRequestModal.info.title',
  [VerificationSteps.NotUserRequest]: 'dashboard.authRequestModal.notUserRequest.title',
  [VerificationSteps.EmojieSAS]: 'dashboard.authRequestModal.emojiSAS.title',
  [VerificationSteps.NoMatch]: 'dashboard.authRequestModal.noMatch.title',
};

/** Asks whether a new device may log in. It does not send the answer itself. */
@Component({
  selector: 'app-auth-request-modal',
  imports: [DIALOG_PARTS, EmojiSasComponent, MapboxComponent, UnknownLoginComponent],
  templateUrl: './auth-request-modal.component.html',
  styleUrl: './steps.css',
  styles: `
    p {
      overflow-wrap: anywhere;
    }

    ol + p {
      margin-block-start: var(--space-2);
    }

    app-emoji-sas {
      margin-block: var(--space-6) var(--space-2);
    }

    app-mapbox {
      height: 240px;
      margin-block-end: var(--space-4);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AuthRequestModalComponent {
  readonly authRequest = input.required<AuthRequest>();
  /**
   * Set by the parent while the approval is under way, since the work is done there and not in
   * this dialog.
   */
  readonly isApproving = input(false);
  readonly approved = output<void>();
  readonly denied = output<void>();
  readonly onClose = output<void>();

  /**
   * A template reaches nothing but members of its class, so the enum and the titles are passed
   * through as fields.
   */
  protected readonly Steps = VerificationSteps;
  protected readonly titles = TITLES;
  /**
   * Without the reset, a second request would open on the step where the first one ended, for
   * instance on NoMatch.
   */
  protected readonly step = linkedSignal({
    source: this.authRequest,
    computation: () => VerificationSteps.Info,
  });
  protected readonly openMoreInformationModal = signal(false);
  protected readonly center = computed(() => coordinatesOf(this.authRequest().location));
  /**
   * Day before month and a 24-hour clock, in the time zone of this device.
   */
  protected readonly time = computed(() => dayjs(this.authRequest().requestTime).format('DD.MM.YYYY HH:mm'));
}
