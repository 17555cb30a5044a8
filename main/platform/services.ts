import { joint } from '@tesselwick/shared/joint.ts'

export type PlatformServices = {
  /**
   * The address of the platform, without a slash at the end. Empty if there is none, in which case nobody is signed in and no requests are
   * made.
   */
  apiBaseUrl: () => string
  /** The server that this build uses unless another one is chosen. */
  defaultApiBaseUrl: string
  websiteBaseUrl: () => string
  appVersion: string
  isPackaged: boolean
  /**
   * Opens an address in the person's own browser. Returns false for an address that may not be opened, and rejects if nothing can open it.
   */
  openExternal: (address: string) => Promise<boolean>
  /** The computer's region, such as "DE". */
  systemCountry: () => string | undefined
  /** The system's permission for the microphone. Absent if the system has none. */
  microphone?: { status: () => string; request: () => Promise<unknown> }
  camera?: PlatformServices['microphone']
  /** Opens a page of the system's settings. */
  openSystemSettings: (address: string) => Promise<void>
  comeForward: () => void
  /**
   * Sets the default for new chats to a model that still works. `ours`: replaces one of the platform's models; `nothing`: applies only if
   * none is chosen.
   */
  chooseDefaultModel: (replaced: { replacing: 'nothing' | 'ours' }) => Promise<void>
  /** The folders with the keys of this computer's other workspaces. */
  otherKeysDirs: () => string[]
}

/** Used if there is no platform. */
export const NO_PLATFORM: PlatformServices = {
  apiBaseUrl: () => '',
  defaultApiBaseUrl: '',
  websiteBaseUrl: () => '',
  appVersion: '0.0.0',
  isPackaged: true,
  openExternal: () => Promise.reject(new Error('Nothing on this computer opens addresses for the app.')),
  systemCountry: () => undefined,
  openSystemSettings: async () => {},
  comeForward() {},
  chooseDefaultModel: async () => {},
  otherKeysDirs: () => [],
}
export const platformServices = joint<PlatformServices>('platformServices', NO_PLATFORM)

/** The origin of an address. Empty if the address is invalid. */
export const originOf = (address: string): string => URL.parse(address)?.origin ?? ''
/** The origin under which this process stores its session. Empty if there is no platform. */
export const platformOrigin = (): string => originOf(platformServices().apiBaseUrl())
