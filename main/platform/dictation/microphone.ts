import { platformServices } from '../services.ts'

const SYSTEM_ANSWERS = ['not-determined', 'granted', 'denied', 'restricted'] as const
type SystemAnswer = (typeof SYSTEM_ANSWERS)[number]
/**
 * `reopen`: access is still denied after the person changed the system's settings, because the change applies only after a restart of the
 * app.
 */
export type MicrophoneAccess = SystemAnswer | 'reopen' | 'unsupported'

const SETTINGS_PAGES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone',
  win32: 'ms-settings:privacy-microphone',
}
let wasInSettings = false

/** A test build can record without a microphone. */
const usesFakeMicrophone = () => !platformServices().isPackaged && process.env.TESSELWICK_FAKE_MICROPHONE === 'true'

export function microphoneAccess(platform: NodeJS.Platform = process.platform): MicrophoneAccess {
  if (!SETTINGS_PAGES[platform]) return 'unsupported'
  if (usesFakeMicrophone()) return 'granted'
  const status = platformServices().microphone?.status()
  const known = SYSTEM_ANSWERS.find((answer) => answer === status)
  return known === 'denied' && wasInSettings ? 'reopen' : (known ?? 'unsupported')
}

/** Has the system ask the person, unless it already has. */
export async function requestMicrophoneAccess(platform: NodeJS.Platform = process.platform): Promise<MicrophoneAccess> {
  if (microphoneAccess(platform) === 'not-determined') await platformServices().microphone?.request()
  return microphoneAccess(platform)
}

/** Opens the system's settings for microphone access. Returns false if there are none. */
export async function openMicrophoneSettings(platform: NodeJS.Platform = process.platform): Promise<{ opened: boolean }> {
  const page = SETTINGS_PAGES[platform]
  if (!page) return { opened: false }
  if (platform === 'darwin') wasInSettings = true
  await platformServices().openSystemSettings(page)
  return { opened: true }
}
