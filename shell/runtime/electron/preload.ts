/*
 * Puts one bridge into the page's world: the capture bridge if the process arguments name a
 * capture window, otherwise the full shell bridge with the process's versions, architecture and
 * platform. Both reach the main process through the same channel.
 */
import { type ShellProcessInfo, ShellBridgeName } from '@base/shell-bridge';
import { contextBridge, ipcRenderer } from 'electron';
import { type Channel, createCaptureBridge, createShellBridge } from '../../bridge/create-bridge';

const channel: Channel = {
  notice: (name, args) => ipcRenderer.send('notice', name, args),
  request: (name, args) => ipcRenderer.invoke('request', name, args),
  // The page stands still until the main process sets a return value.
  blocking: (name, args) => ipcRenderer.sendSync('blocking', name, args),
  listen: (name, receiver) => void ipcRenderer.on(name, (_event, ...args) => receiver(args)),
};
const { versions, arch, platform } = process;
const info = { versions: { ...versions }, arch, platform } as ShellProcessInfo;

contextBridge.exposeInMainWorld(
  ShellBridgeName,
  process.argv.includes('--window-kind=capture')
    ? createCaptureBridge(channel)
    : createShellBridge(channel, info),
);
