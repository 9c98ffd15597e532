/*
 * Describes the switches of the developer window as plain data, grouped by section; nothing here
 * reads or sets a flag. `DeveloperToolsComponent` passes the object to its template as `switches`.
 * `satisfies` checks every entry against `FlagSwitch` yet keeps the section names in the type, so
 * a misspelled section fails to compile, which an annotation as `Record<string, FlagSwitch[]>`
 * would let through.
 */
import { DeveloperFlags } from '@core/services/developer-tools.service';

/**
 * The texts of one switch. Most entries have a single label for both states; the chat search sets
 * `labelOff` too, with 'Enable search input for chats' as its text for off.
 */
export interface FlagSwitch {
  /**
   * Has to be a member of `DeveloperFlags`, so a new flag is added there first.
   */
  flag: DeveloperFlags;
  label: string;
  /** Where it differs from `label`. */
  labelOff?: string;
  /**
   * Required, unlike `labelOff`: an entry without it does not compile.
   */
  subtitle: string;
}

/** The switches of each section of the developer window. */
export const flagSwitches = {
  features: [
    {
      flag: DeveloperFlags.ReadOnVisible,
      label: 'read_on_visible',
      subtitle: 'Trigger read Events in dependant of visible/hidden state instead of focus/blur',
    },
    {
      flag: DeveloperFlags.EmoticonsVisible,
      label: 'Enable emoticons in emojis picker',
      subtitle: 'Will add list of emoticons in emoji picker',
    },
    {
      flag: DeveloperFlags.ChangeTheme,
      label: 'Change Theme (experimental)',
      subtitle: 'Show toggle button to switch theme (will be added to left navigation bar)',
    },
    {
      flag: DeveloperFlags.ChatsSearchInput,
      label: 'Will display a search input field in the sidebar for chats',
      labelOff: 'Enable search input for chats',
      subtitle:
        'Displays a search input in the chat list to make quick search in your existing conversations/channels',
    },
    {
      flag: DeveloperFlags.Megolm,
      label: 'Enable Megolm',
      subtitle: 'Enable megolm() encryption, federated channels and matrix interoperability',
    },
    {
      flag: DeveloperFlags.DisableFileCache,
      label: 'Disable file cache',
      subtitle: 'Disables file cache so that files are always downloaded and decrypted',
    },
    {
      flag: DeveloperFlags.DisableObjectCache,
      label: 'Disable object cache',
      subtitle: 'Disables object cache so that no messages or chats are synched in the background',
    },
    {
      flag: DeveloperFlags.Livekit,
      label: 'Enable livekit',
      subtitle: 'Allows you to start built-in conference rooms for channels',
    },
  ],
  socket: [{ flag: DeveloperFlags.SocketDebug, label: 'Debug', subtitle: 'Enables socket.io debug logging' }],
  voip: [
    {
      flag: DeveloperFlags.VoIPDisableBackwardsCompatiblity,
      label: 'Disable VoIP backwards compatbility',
      subtitle:
        'Sends WebRTC socket events only in encrypted form, which breaks backwards compatibility with older clients',
    },
  ],
  markdown: [
    {
      flag: DeveloperFlags.PreventRestartWorker,
      label: 'no_restart',
      subtitle: 'Avoid restarting the MD Worker if it gets terminated or crashed',
    },
  ],
} satisfies Record<string, FlagSwitch[]>;
