import { IPCCalls } from '@base/ipc-calls';
import type { Host } from '../host';
import type { ClickedText, MenuEntry, MenuRole } from '../runtime/desktop-runtime';
import type { MenuTexts } from '../services/localization';

const separator: MenuEntry = { type: 'separator' };

/**
 * Elsewhere the bar is hidden, and only its keys count. Without a menu the runtime would bring its own, which quits
 * without a question and opens the developer tools where a policy forbids them.
 */
export const HIDDEN_MENU: MenuEntry[] = [
  {
    label: 'View',
    submenu: [
      { role: 'reload' },
      { role: 'togglefullscreen' },
      { role: 'zoomIn' },
      { role: 'zoomOut' },
      { role: 'resetZoom' },
    ],
  },
];

/** What the right button offers on a text. */
export function textMenu(
  texts: MenuTexts,
  { isEditable, suggestions, replaceWord }: ClickedText,
): MenuEntry[] {
  const roles = isEditable ? (['cut', 'copy', 'paste', 'selectAll'] as const) : (['copy'] as const);
  return [
    ...suggestions.map((word): MenuEntry => ({ label: word, click: () => replaceWord(word) })),
    ...(suggestions.length ? [separator] : []),
    ...roles.map((role): MenuEntry => ({ role, label: texts[role] })),
  ];
}

/** The menu of macOS. */
export function generateMenu(
  { runtime, edition, settings }: Host,
  texts: MenuTexts,
  { quit, close }: Record<'quit' | 'close', () => void>,
): MenuEntry[] {
  const text = (key: keyof MenuTexts) => texts[key].replace('APPNAME', edition.appName);
  const standard = (...roles: (MenuRole & keyof MenuTexts)[]) =>
    roles.map((role) => ({ role, label: text(role) }));
  return [
    {
      label: edition.appName,
      submenu: [
        ...standard('about'),
        separator,
        { label: text('settings'), click: () => runtime.focusedWindow()?.send(IPCCalls.MROpenSettings) },
        separator,
        ...standard('services'),
        separator,
        ...standard('hide', 'hideOthers', 'unhide'),
        separator,
        { label: text('quit'), accelerator: 'Cmd+Q', click: quit },
      ],
    },
    {
      label: text('edit'),
      submenu: [
        ...standard('undo', 'redo'),
        separator,
        ...standard('cut', 'copy', 'paste', 'pasteAndMatchStyle', 'delete', 'selectAll'),
      ],
    },
    {
      label: text('view'),
      submenu: [
        ...standard('reload', 'toggleDevTools'),
        separator,
        { role: 'togglefullscreen', label: text('toggleFullscreen') },
        { role: 'zoomIn' },
        { role: 'zoomOut', accelerator: 'CommandOrControl+-' },
        { role: 'resetZoom' },
      ],
    },
    {
      role: 'window',
      label: text('window'),
      submenu: [
        ...standard('minimize'),
        separator,
        ...standard('front'),
        { label: text('close'), accelerator: 'Cmd+W', click: close },
      ],
    },
    {
      role: 'help',
      label: text('help'),
      submenu: [{ label: text('about'), click: () => void runtime.openExternal(settings.websiteUrl) }],
    },
  ];
}
