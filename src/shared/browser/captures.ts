/** The microphone and the camera. */
export const CAPTURE_KINDS = ['audio', 'video'] as const
export type CaptureKind = (typeof CAPTURE_KINDS)[number]
export type CaptureKinds = Record<CaptureKind, boolean>

/** What a site may: always, once the person says so, or never. */
export const CAPTURE_SETTINGS = ['allow', 'ask', 'block'] as const
export type CaptureSetting = (typeof CAPTURE_SETTINGS)[number]

/** `visit` is a yes until the page goes to another site; "dismiss" puts the question away. */
export const CAPTURE_ANSWERS = ['always', 'visit', 'never', 'dismiss'] as const
export type CaptureAnswer = (typeof CAPTURE_ANSWERS)[number]

/** Names of devices, as the system labels them. */
export type CaptureDevices = Partial<Record<CaptureKind, string>>

/** A page that uses the microphone or the camera, asks for them, or was refused them. */
export type PageCapture = {
  targetId: string
  /** Of the page's address; empty where it has none. */
  origin: string
  /** The host, with its port, of who asks, else of the page; empty where there is none. */
  site: string
  using: CaptureKinds
  paused: boolean
  /** Whether a pause reaches everything that the page captures. */
  pausable: boolean
  /** What it asks the person for now. */
  ask: CaptureKinds | null
  /** Refused without a question, since the person had not just used the page. */
  refused: CaptureKinds | null
  /** Refused since the site was told never. */
  blocked: CaptureKinds | null
  /** What the system does not let the app have. */
  system: 'microphone' | 'camera' | null
  settings: Record<CaptureKind, CaptureSetting>
  /** Those that the person picked for the site. */
  devices: CaptureDevices
}
