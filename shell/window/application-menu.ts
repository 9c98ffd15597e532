import { IPCCalls } from '@base/ipc-calls';
import type { Host } from '../host';
import type { MenuEntry, MenuRole } from '../runtime/desktop-runtime';
import type { MenuTexts } from '../services/localization';

const separator: MenuEntry = { type: 'separator' };

/** The menu of macOS. Other systems have none. */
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
