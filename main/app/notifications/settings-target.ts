import { findProgram } from '@tesselwick/shared/processes/start-program.ts'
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
  const command = findProgram('gnome-control-center', environment.PATH)
  return command ? { command, args: ['notifications'] } : undefined
}
