import { joint } from '@tesselwick/shared/joint.ts'

export type PlatformServices = {
  /** Where the platform answers, without a slash at the end; empty where there is none: then nobody is signed in, and nothing is asked. */
  apiBaseUrl: () => string
  /** The server that this build talks to unless another one is chosen. */
  defaultApiBaseUrl: string
  websiteBaseUrl: () => string
  appVersion: string
  isPackaged: boolean
  /** Opens an address in the person's own browser. Answers false for one that may not be opened, and rejects where nothing opens it. */
  openExternal: (address: string) => Promise<boolean>
  /** The region that the computer is set to, such as "DE". */
  systemCountry: () => string | undefined
  /** What the system says of the microphone; absent where it can't tell. */
  microphone?: { status: () => string; request: () => Promise<unknown> }
  camera?: PlatformServices['microphone']
  /** Opens a page of the system's own settings. */
  openSystemSettings: (address: string) => Promise<void>
  /** Brings the app's window to the front. */
  comeForward: () => void
  /** Has new chats start on a model that still answers. `ours`: in place of one of the platform's; `nothing`: where none is chosen. */
  chooseDefaultModel: (replaced: { replacing: 'nothing' | 'ours' }) => Promise<void>
  /** The keys folders of this computer's other workspaces. */
  otherKeysDirs: () => string[]
}

/** Where there is no platform. */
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

/** An address as a web origin is written; empty for one that is none. */
export const originOf = (address: string): string => URL.parse(address)?.origin ?? ''
/** The origin under which this process keeps its session; empty where there is no platform. */
export const platformOrigin = (): string => originOf(platformServices().apiBaseUrl())
