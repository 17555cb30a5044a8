import { accessSync, constants } from 'node:fs'
import path from 'node:path'
import { APP_BUNDLE_ID } from '../../files/open-with/curate-candidates.ts'

/** How to open the system's notification settings: an address, or a program to run. */
type SettingsTarget = { url: string } | { command: string; args: string[] }

export function notificationSettingsTarget({
  environment = process.env,
  platform = process.platform,
}: {
  environment?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
}): SettingsTarget | undefined {
  if (platform === 'darwin') {
    // macOS gives each app the identifier under which it lists the app's notifications.
    const id = environment.__CFBundleIdentifier || APP_BUNDLE_ID
    return { url: `x-apple.systempreferences:com.apple.preference.notifications?id=${encodeURIComponent(id)}` }
  }
  if (platform === 'win32') return { url: 'ms-settings:notifications' }
  if (platform !== 'linux') return undefined
  // GNOME's settings program refuses to start on other desktops.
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
