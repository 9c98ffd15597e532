/*
 * Assembles the root store: one reducer for each key of the state, plus two effect classes that
 * turn a request to open a chat or an organisation into the lower-level actions the reducers
 * understand. The keys of the reducer map are the strings under which the feature selectors look
 * their slices up, so renaming one here leaves its selector without a state. An action reaches all
 * reducers, and each returns its old state for a type it does not handle.
 */
import { type EnvironmentProviders, makeEnvironmentProviders } from '@angular/core';
import { provideEffects } from '@ngrx/effects';
import { type ActionReducerMap, provideStore } from '@ngrx/store';
import { chatActiveSidebarReducer, chatActiveSidebarTypeReducer } from './active-sidebar';
import { ActiveChatEffects, activeChatReducer, channelsReducer, conversationsReducer } from './chats';
import { ActiveCompanyEffects, activeCompanyReducer, companiesReducer } from './companies';
import { currentlyEditingFormReducer } from './currently-editing-form';
import { activeThreadReducer, selectedMessageReducer, selectedMsgReadCountReducer } from './message-panels';
import { permissionsReducer } from './permissions';
import { quotaReducer } from './quota';
import { sendLocationReducer } from './send-location';
import { unreadChatsCountReducer } from './unread-chats-count';
import { userInfoReducer } from './user-info';
import { verifiedUsersReducer } from './verified-users';

/** One line a slice; its actions, reducer and selectors are in the slice's own file. */
const reducers = {
  channels: channelsReducer,
  conversations: conversationsReducer,
  activeThread: activeThreadReducer,
  activeChat: activeChatReducer,
  activeCompany: activeCompanyReducer,
  chatActiveSidebar: chatActiveSidebarReducer,
  chatActiveSidebarType: chatActiveSidebarTypeReducer,
  currentlyEditingForm: currentlyEditingFormReducer,
  permissions: permissionsReducer,
  quota: quotaReducer,
  selectedMessage: selectedMessageReducer,
  selectedMsgReadCount: selectedMsgReadCountReducer,
  sendLocation: sendLocationReducer,
  unreadChatsCount: unreadChatsCountReducer,
  companies: companiesReducer,
  userInfo: userInfoReducer,
  verifiedUsers: verifiedUsersReducer,
};

/**
 * Derived from the reducer map, so a new entry there extends the type by itself. `quota`, for
 * instance, comes out as `StorageQuota | null`, the return type of its reducer.
 */
export type AppState = { [Slice in keyof typeof reducers]: ReturnType<(typeof reducers)[Slice]> };

/** The state holds models, maps and sets, so nothing is frozen or tested for being plain. */
export function provideAppStore(): EnvironmentProviders {
  // With the immutability checks on, NgRx would freeze what it stores in development, and
  // adjusting a stored quota in place would throw.
  return makeEnvironmentProviders([
    provideStore(reducers as ActionReducerMap<AppState>, {
      runtimeChecks: {
        strictStateImmutability: false,
        strictActionImmutability: false,
        strictStateSerializability: false,
        strictActionSerializability: false,
      },
    }),
    provideEffects(ActiveChatEffects, ActiveCompanyEffects),
  ]);
}
