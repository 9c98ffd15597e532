import { computed, Injectable, Injector, inject, signal } from '@angular/core';
import { Router } from '@angular/router';
import { AccountService } from '@api/account/account.service';
import { ChannelsService } from '@api/channels/channels.service';
import { MembershipsService } from '@api/company/memberships.service';
import { MessageService } from '@api/messages/message.service';
import { type Page, SMALLEST_PAGE } from '@api/page';
import { whenIdle } from '@base/when-idle';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { Company } from '@core/models/company/company';
import type { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import type { Query } from '@core/request/query';
import { OnlineStatusService } from '@core/services/online-status.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompanyChannels, selectConversations } from '@core/store/chats';
import {
  CompanyAction,
  CompanyActionType,
  SetActiveCompanyAction,
  selectActiveCompany,
  selectActiveCompanyId,
} from '@core/store/companies';
import { SetPermissionsAction } from '@core/store/permissions';
import { SetSendLocationAction } from '@core/store/send-location';
import { UserInfoAction, UserInfoActionType } from '@core/store/user-info';
import { VerifiedUserAction, VerifiedUserActionType } from '@core/store/verified-users';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import { Store } from '@ngrx/store';
import { type Observable, ReplaySubject, filter, firstValueFrom, merge, take } from 'rxjs';
import { ChatService } from '../chats/chat.service';
import { LiveUpdatesService } from './live-updates.service';
import { ObjectChangeSocketService } from '../events/object-change-socket.service';
import { SocketService } from '../events/socket.service';
import { ServerConfigService } from './server-config.service';
import { SplashScreenService } from './splash-screen.service';

const FIRST_CONVERSATIONS = 30;
const { Retry, Cancel } = ErrorMessageReaction;

/** Fills the store with what the dashboard needs after the login. */
@Injectable({ providedIn: 'root' })
export class DataManagerService {
  private readonly injector = inject(Injector);
  private readonly store = inject(Store);
  private readonly router = inject(Router);
  private readonly session = inject(TolvarinService);
  private readonly connection = inject(SocketConnectionService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly account = inject(AccountService);
  private readonly memberships = inject(MembershipsService);
  private readonly channelsApi = inject(ChannelsService);
  private readonly messages = inject(MessageService);
  private readonly encryption = inject(EncryptionService);
  private readonly security = inject(SecurityService);
  private readonly chats = inject(ChatService);
  private readonly liveUpdates = inject(LiveUpdatesService);
  private readonly socket = inject(SocketService);
  private readonly objectChanges = inject(ObjectChangeSocketService);
  private readonly serverConfig = inject(ServerConfigService);
  private readonly splash = inject(SplashScreenService);
  private readonly onlineStatus = inject(OnlineStatusService);

  companies: Company[] = [];
  activeCompany: Company | null = null;
  conversationsLoaded = false;
  /** How many conversations the server has sent at the start; further ones are asked for from here on. */
  conversationsReceived = 0;
  /** The first chats are there. Never false again. */
  initialized = false;
  readonly initialized$ = new ReplaySubject<true>(1);

  private readonly companyChannels = this.store.selectSignal(selectActiveCompanyChannels);
  private readonly allConversations = this.store.selectSignal(selectConversations);
  private readonly companyId = this.store.selectSignal(selectActiveCompanyId);
  /** How the first load of an organisation's channels ended. */
  private readonly channelLoads = signal<Readonly<Record<number, 'done' | 'failed' | undefined>>>({});
  /** Undefined while the active organisation's are on their way. The store may hold single ones before. */
  readonly channelLoad = computed(() => this.channelLoads()[this.companyId() ?? 0]);
  private loading?: Promise<void>;
  private userReady = false;
  private follows = false;
  private newestCompanyUpdate = 0;
  /** Asked for before the organisation is confirmed, as it is nearly always the one of the last session. */
  private earlyChannels?: { companyId: number; askedAt: number; answer: Promise<Chat[] | ApiError> };
  private sessionCheck?: Promise<boolean>;
  /** One question for all requests that fail at the same time. */
  private retryQuestion?: Promise<ErrorMessageReaction>;

  get channels(): Chat[] {
    return this.companyChannels();
  }
  get conversations(): Chat[] {
    return this.allConversations();
  }

  /**
   * Loads everything side by side. Called again, as after the keys were set up, it only brings user and keys up to
   * date and fetches what is still missing. It may begin while the session is still being checked: whatever fails
   * until then is asked for again, without troubling the user a second time.
   */
  initialize(sessionCheck?: Promise<boolean>): Promise<void> {
    this.sessionCheck = sessionCheck?.then((isValid) => {
      if (!isValid) return false;
      this.sessionCheck = undefined;
      this.checkCompletion();
      return true;
    });
    return (this.loading ??= this.load().finally(() => (this.loading = undefined)));
  }

  /** Reloads the memberships and keeps the active organisation, if the user still belongs to it. */
  async loadCompanies(noCache = false, query?: Query): Promise<void> {
    const companies = await this.untilLoaded(() => this.memberships.companyMember(noCache), query);
    if (!companies) return;
    if (!companies.length) return this.logOut();
    this.setCompanies(companies);
    const active = companies.find(({ id }) => id === this.session.company?.id) ?? companies[0];
    this.store.dispatch(new SetActiveCompanyAction(active));
  }

  /** Follows a change of the memberships; the user is told when they lost the active organisation. */
  async updateCompanies(): Promise<void> {
    // Settings are saved one by one, so these updates come in bursts.
    const request = ++this.newestCompanyUpdate;
    const companies = await firstValueFrom(this.memberships.companyMember(true));
    if (companies instanceof ApiError || request !== this.newestCompanyUpdate) return;
    if (!companies.length) return this.logOut();
    const lost = this.activeCompany;
    this.setCompanies(companies);
    if (!lost || companies.some(({ id }) => id === lost.id)) return;

    this.activeCompany = null; // a further change must not tell it again
    if (this.chats.activeChat?.type === ChatTypeEnum.Channel) void this.router.navigateByUrl('/chats');
    const names = { activeCompanyName: lost.name, nextCompanyName: companies[0].name };
    const texts = 'dashboard.companyMembershipExpired';
    await this.dialogs.showNotice(DialogMessageKind.info, `${texts}.title`, `${texts}.description`, names);
    // By now, the named one may have ended as well.
    this.store.dispatch(new SetActiveCompanyAction(this.companies[0]));
  }

  reloadChannels(): void {
    if (this.activeCompany) void this.loadChannels(this.activeCompany.id);
  }

  loadServerConfig(): void {
    this.serverConfig.load();
  }

  @LOG('DataManagerService')
  async getLog(): Promise<ComponentLog> {
    return {
      companies: this.companies.length,
      activeCompany: !!this.activeCompany,
      channels: this.channels.length,
      conversations: this.conversations.length,
      channelsLoaded: this.channelLoad() === 'done',
      conversationsLoaded: this.conversationsLoaded,
      initialized: this.initialized,
    };
  }

  private async load(): Promise<void> {
    if (this.session.userInfo) this.showUser(this.session.userInfo);
    this.store.dispatch(new SetSendLocationAction(this.session.sendLocation));
    const isFirstLoad = !this.follows;
    this.followOnce();
    const loaded = Promise.all([
      this.loadUserAndKeys(),
      this.companies.length ? null : this.loadCompanies(true),
      this.conversationsLoaded ? null : this.loadConversations(),
    ]);
    if (isFirstLoad) {
      // Last, as a browser has few connections and no first picture needs them.
      this.liveUpdates.loadSettings();
      this.liveUpdates.loadQuota();
    }
    await loaded;
  }

  /** What lives as long as the page, however often the load runs. */
  private followOnce(): void {
    if (this.follows) return;
    this.follows = true;
    const companyId = this.session.company?.id;
    if (companyId) {
      const answer = firstValueFrom(this.channelsApi.channelsSubscripted(companyId));
      this.earlyChannels = { companyId, askedAt: performance.now(), answer };
    }
    this.liveUpdates.start();
    this.socket.holdMessagesUntil(this.initialized$);
    const { reconnect$, forgotten$ } = this.connection;
    // After a disconnect also for the unread messages in other organisations; a session that was ended learns it so.
    merge(this.objectChanges.companyMembershipChanged$, reconnect$, forgotten$).subscribe(
      () => void this.updateCompanies(),
    );
    this.store
      .select(selectActiveCompany)
      .pipe(filter((company) => company !== null))
      .subscribe((company) => this.onActiveCompany(company));
    this.encryption.initialized$
      .pipe(
        filter((initialized) => initialized),
        take(1),
      )
      .subscribe(() => void this.loadVerifiedUsers());
  }

  private async loadUserAndKeys(): Promise<void> {
    const user = await this.untilLoaded(() => this.account.info());
    if (!user) return;
    this.showUser(user);
    this.connection.checkAuthentification();
    if (await this.initializeEncryption()) whenIdle(() => void this.checkKeys());
    else this.askForKeys();
    this.userReady = true;
    this.checkCompletion();
  }

  /** After the start, which would otherwise wait for one more answer. */
  private async checkKeys(): Promise<void> {
    if (this.encryption.initialized && (await this.encryption.isReplaced())) this.askForKeys();
  }

  private askForKeys(): void {
    void this.router.navigateByUrl('/start/set-private-key');
  }

  /** False when the user has keys that are not on this device yet, or none at all. */
  private async initializeEncryption(): Promise<boolean> {
    const { encryptionSupport, encryptionEnabled } = this.session;
    if (this.encryption.initialized || !encryptionSupport || !encryptionEnabled) return true;
    return this.encryption.init().catch((error: unknown) => {
      // Not a case for new keys: they would replace those that could not be read just now.
      console.error('[ERROR] DataManagerService.initializeEncryption the keys could not be loaded', error);
      return true;
    });
  }

  private async loadConversations(): Promise<void> {
    const askedAt = performance.now();
    const page = await this.untilLoaded(() =>
      this.messages.getConversations({ limit: FIRST_CONVERSATIONS, offset: 0, archive: false }),
    );
    if (!page) return;
    this.chats.takeRecords(page.items, askedAt);
    this.conversationsLoaded = true;
    this.conversationsReceived = page.received;
    this.checkCompletion();
    await this.loadEarlierNews(page);
  }

  /** Loads on while pages end with unread conversations, as their messages count at once. */
  private async loadEarlierNews(page: Page<Chat>): Promise<void> {
    for (let offset = page.received; page.received >= SMALLEST_PAGE; offset += page.received) {
      const last = page.items.at(-1);
      if (last && !last.isFavorite && !last.unreadMessages && !last.isMarkedAsUnread) return;
      const askedAt = performance.now();
      const answer = await firstValueFrom(
        this.messages.getConversations({ limit: FIRST_CONVERSATIONS, offset, archive: false }),
      );
      const known = new Set(this.chats.conversations.map(({ id }) => id));
      if (answer instanceof ApiError || answer.items.every(({ id }) => known.has(id))) return;
      this.chats.takeRecords(answer.items, askedAt);
      page = answer;
    }
  }

  private onActiveCompany(company: Company): void {
    const isOther = company.id !== this.activeCompany?.id;
    this.activeCompany = company;
    this.store.dispatch(new SetPermissionsAction(company.permissions));
    if (isOther) void this.loadChannels(company.id);
  }

  private async loadChannels(companyId: number): Promise<void> {
    this.setChannelLoad(companyId);
    const early = this.earlyChannels?.companyId === companyId ? this.earlyChannels : null;
    const askedAt = early?.askedAt ?? performance.now();
    const answer = await early?.answer;
    this.earlyChannels = undefined;
    const channels = Array.isArray(answer)
      ? answer
      : await this.untilLoaded(() => this.channelsApi.channelsSubscripted(companyId));
    if (channels) {
      this.chats.takeRecords(channels, askedAt);
      // The store may hold them from an earlier visit to this organisation.
      this.liveUpdates.checkMemberships(companyId, channels);
    } else if (!this.initialized) return;
    this.setChannelLoad(companyId, channels ? 'done' : 'failed');
    this.checkCompletion();
  }

  /** A later load that fails leaves the channels of the first one listed. */
  private setChannelLoad(companyId: number, load?: 'done' | 'failed'): void {
    this.channelLoads.update((loads) =>
      loads[companyId] === 'done' ? loads : { ...loads, [companyId]: load },
    );
  }

  private checkCompletion(): void {
    if (
      this.sessionCheck ||
      this.initialized ||
      !this.userReady ||
      !this.channelLoad() ||
      !this.conversationsLoaded
    )
      return;
    this.initialized = true;
    this.initialized$.next(true);
    this.splash.isLoading$.next(false);
    if (this.session.stayLoggedIn) whenIdle(() => this.startCache());
  }

  private startCache(): void {
    import('../cache/start-cache')
      .then(({ startCache }) => startCache(this.injector))
      .catch((error: unknown) => {
        console.error('[ERROR] DataManagerService the cache did not start', error);
        // The line may have dropped while its code was loading.
        this.connection.reconnect$.pipe(take(1)).subscribe(() => this.startCache());
      });
  }

  private async loadVerifiedUsers(): Promise<void> {
    const verified = await firstValueFrom(this.security.getVerifiedKeys());
    if (verified instanceof ApiError)
      console.error('[ERROR] DataManagerService.initialize failed to load verified users list', verified);
    else this.store.dispatch(new VerifiedUserAction(VerifiedUserActionType.SET_VERIFIED_USERS, verified));
    try {
      const key = await this.encryption.getPublicSigningKey();
      const id = this.session.userInfo?.id ?? 0;
      const signed = await this.encryption.signUsersPublicKey(id, key);
      this.store.dispatch(
        new VerifiedUserAction(VerifiedUserActionType.ADD_VERIFIED_USER, {
          userId: id,
          keyFingerprint: signed.fingerprint,
          keyFingerprintSignature: signed.signatureHex,
          signatureMatch: true,
          time: new Date(),
        }),
      );
    } catch (error) {
      console.error('[ERROR] DataManagerService.initialize failed to vouch for the own signing key', error);
    }
  }

  /**
   * Repeats a request until it brings data, asking the user before each repetition. Null: the session has ended, or
   * the user gave up, which they can only once there is something else to look at.
   */
  private async untilLoaded<T>(
    request: () => Observable<T | ApiError>,
    query: Query = firstValueFrom,
  ): Promise<T | null> {
    for (;;) {
      const answer = await query(request());
      if (!(answer instanceof ApiError)) return answer;
      if (answer.sessionEnded) return null;
      const { sessionCheck } = this;
      if (sessionCheck) {
        if (await sessionCheck) continue;
        return null;
      }
      const reaction = await this.askToRetry();
      if (reaction !== Retry && this.initialized) return null;
    }
  }

  private askToRetry(): Promise<ErrorMessageReaction> {
    const reactions = this.initialized ? [Cancel, Retry] : [Retry];
    return (this.retryQuestion ??= firstValueFrom(
      this.dialogs.showErrorWithCustomReactions(GlobalErrorKey.TimeoutError, reactions),
    ).finally(() => (this.retryQuestion = undefined)));
  }

  private showUser(user: User): void {
    this.store.dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, user));
  }

  private setCompanies(companies: Company[]): void {
    const known = new Set(this.companies.map(({ id }) => id));
    const areOthers = companies.length !== known.size || companies.some(({ id }) => !known.has(id));
    // People see each other online only while they share an organisation.
    if (known.size && areOthers) this.onlineStatus.updateStatus();
    this.companies = companies;
    this.store.dispatch(new CompanyAction(CompanyActionType.SET_COMPANIES, companies));
  }

  private logOut(): void {
    void this.router.navigateByUrl('/logout');
  }
}
