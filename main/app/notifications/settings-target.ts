import { accessSync, constants } from 'node:fs'
import path from 'node:path'

/** Where the system keeps the person's choice of notifications: an address to open, or a program to run. */
export type SettingsTarget = { url: string } | { command: string; args: string[] }

export function notificationSettingsTarget({
  bundleId,
  environment = process.env,
  platform = process.platform,
}: {
  bundleId?: string
  environment?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
}): SettingsTarget | undefined {
  if (platform === 'darwin') return { url: `x-apple.systempreferences:com.apple.preference.notifications?id=${bundleId ?? ''}` }
  if (platform === 'win32') return { url: 'ms-settings:notifications' }
  if (platform !== 'linux') return undefined
  // That program refuses to start under any other desktop.
  if (!environment.XDG_CURRENT_DESKTOP?.toLowerCase().split(':').includes('gnome')) return undefined
  const command = (environment.PATH ?? '')
    .split(path.delimiter)
    .filter(path.isAbsolute)
    .map((folder) => path.join(folder, 'gnome-control-center'))
    .find(isProgram)
  return command ? { command, args: ['notifications'] } : undefined
}

function isProgram(file: string): boolean {
  try {
    accessSync(file, constants.X_OK)
    return true
  } catch {
    return false
  }
}
