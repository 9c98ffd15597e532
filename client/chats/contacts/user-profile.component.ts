/*
 * Loads the person named by the route's id and keeps the page's state in signals for the template.
 * A route change resets the page, hides the list and navigation bar, and calls `load`, whose
 * answer sets `user` and `state` together. After a socket reconnect the person is fetched again
 * quietly, without passing through the loading state. Messages and calls go through the
 * conversation opener, so a call starts once its conversation is on screen.
 */
import { Location } from '@angular/common';
import { ChangeDetectionStrategy, Component, DestroyRef, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { UsersService } from '@api/users/users.service';
import { CallHandlingService, CallType, injectMayCall } from '@calls/entries/start-call';
import { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { isNarrow } from '@core/services/current-window-width';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectPermissions } from '@core/store/permissions';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { UserVerificationModalComponent } from '@kit/keys/user-verification-modal.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { DisplayTextPipe } from '@kit/text/display-text.pipe';
import { Store } from '@ngrx/store';
import { UserAttributesListComponent } from '@widgets/user-attributes/user-attributes-list.component';
import { type Subscription, switchMap } from 'rxjs';
import { injectConversationOpener } from './conversation-opener';

/** Refusals by which the server says that it shows no such person to this user. */
const UNKNOWN_PERSON = ['access_to_user_not_allowed', 'no_permission'];

/**
 * The texts are translation keys; `callActions` offers both entries or none.
 */
const CALL_ACTIONS = [
  { type: CallType.Audio, text: 'dashboard.contacts.call', icon: IconBaseEnum.Phone },
  { type: CallType.Video, text: 'dashboard.contacts.call.video', icon: IconBaseEnum.Videocam },
];

/** A person's picture, status and attributes, and what can be started with them. */
@Component({
  selector: 'app-user-profile',
  hostDirectives: [TouchHandlerDirective],
  imports: [
    DIALOG_PARTS,
    DisplayTextPipe,
    IconButtonComponent,
    IconComponent,
    LoadFailedComponent,
    ProfileImageComponent,
    SpinnerComponent,
    UserAttributesListComponent,
    UserVerificationModalComponent,
  ],
  templateUrl: './user-profile.component.html',
  styleUrl: './user-profile.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserProfileComponent {
  private readonly router = inject(Router);
  private readonly users = inject(UsersService);
  private readonly lifetime = inject(DestroyRef);
  private readonly session = inject(TolvarinService);
  protected readonly isNarrow = isNarrow;
  protected readonly opener = injectConversationOpener();
  private readonly calls = inject(CallHandlingService);
  private readonly mayCall = injectMayCall();

  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  protected readonly userId = signal(0);
  /** The former person stays on screen until the answer comes. */
  protected readonly user = signal<User | null>(null);
  /**
   * 'unknown' means that there is no person to show in full, perhaps just what was passed along;
   * 'failed' means that the request itself went wrong.
   */
  protected readonly state = signal<'loading' | 'found' | 'unknown' | 'failed'>('loading');
  protected readonly showProfilePreview = signal(false);
  protected readonly showVerification = signal(false);
  /** What the avatar that led here knew of the person. */
  private passedUser: User | null = null;
  /**
   * Kept so that `load` can drop a request still under way.
   */
  private request?: Subscription;

  protected readonly isOwnUser = computed(() => this.user()?.id === this.session.userInfo?.id);
  /**
   * Needs a loaded person as well as the permission, so a person known just from the passed record
   * cannot be messaged.
   */
  protected readonly canMessageUser = computed(
    () => this.state() === 'found' && !!this.permissions()?.createConversations,
  );
  protected readonly callActions = computed(() => (this.mayCall() ? CALL_ACTIONS : []));

  constructor() {
    const panes = inject(ResponsiveWebAppService);
    const location = inject(Location);
    inject(TouchHandlerDirective).onRightSwipe.subscribe(() => this.openContactList());
    inject(ActivatedRoute)
      .paramMap.pipe(takeUntilDestroyed())
      .subscribe((params) => {
        // A missing or unreadable id becomes 0, as `parseInt` gives NaN for an empty string.
        const id = Number.parseInt(params.get('id') ?? '', 10) || 0;
        // Coming from another area, the navigation is over by now. The history keeps the person, as a plain record.
        const passed = (location.getState() as { data?: User } | null)?.data;
        // The record counts only if its id matches the route, since the state may belong to
        // someone else. Copying it into a new `User` gives the plain record the class's methods
        // again.
        this.passedUser = passed?.id === id ? Object.assign(new User(), passed) : null;
        this.userId.set(id);
        this.showProfilePreview.set(false);
        this.showVerification.set(false);
        // In a narrow window this makes room for the profile, which is hidden while the list is
        // wanted.
        panes.setShowContactlist(false);
        panes.setShowNavigationbar(false);
        // Comes last because `load` reads `userId` and its answer may fall back on `passedUser`;
        // both must be set by then.
        this.load();
      });
    // A further reconnect replaces the fetch that is still running. The id is checked because the
    // route may change meanwhile: an answer for person 7 is ignored once person 8 is shown. Errors
    // are ignored too, so the person on screen stays.
    inject(SocketConnectionService)
      .reconnect$.pipe(
        switchMap(() => this.users.info(this.userId(), true)),
        takeUntilDestroyed(),
      )
      .subscribe((answer) => {
        if (answer instanceof User && answer.id === this.user()?.id) this.user.set(answer);
      });
  }

  protected load(): void {
    // Without this, a late answer for the former person could overwrite the new one.
    this.request?.unsubscribe();
    this.state.set('loading');
    // `load` also runs outside the injection context, so `takeUntilDestroyed` needs the
    // `DestroyRef` passed to it.
    this.request = this.users
      .info(this.userId(), true)
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe((answer) => {
        // An `ApiError` with 'no_permission' is no failure: the state becomes 'unknown' and the
        // passed person, if there is one, is shown. An error with another message, or with none,
        // gives 'failed' and clears the person.
        const hasFailed = answer instanceof ApiError && !UNKNOWN_PERSON.includes(answer.shortMessage ?? '');
        this.user.set(answer instanceof User ? answer : hasFailed ? null : this.passedUser);
        this.state.set(answer instanceof User ? 'found' : hasFailed ? 'failed' : 'unknown');
      });
  }

  protected async createCall(user: User, type: CallType): Promise<void> {
    // Null comes back if another opening is running, creation fails or the user moves on; no call
    // is started then.
    const conversation = await this.opener.open(user);
    if (conversation) await this.calls.startCallForUserOnConversation(user, conversation.id, type);
  }

  protected openContactList(): void {
    void this.router.navigateByUrl('/contacts');
  }
}
