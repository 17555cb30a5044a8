export const CAPTURE_KINDS = ['audio', 'video'] as const
export type CaptureKind = (typeof CAPTURE_KINDS)[number]
export type CaptureKinds = Record<CaptureKind, boolean>

/** What a site may do: always, only after asking the person, or never. */
export const CAPTURE_SETTINGS = ['allow', 'ask', 'block'] as const
export type CaptureSetting = (typeof CAPTURE_SETTINGS)[number]

/** `visit` allows it until the page goes to another site. "dismiss" closes the question. */
export const CAPTURE_ANSWERS = ['always', 'visit', 'never', 'dismiss'] as const
export type CaptureAnswer = (typeof CAPTURE_ANSWERS)[number]

/** The names of devices, as the system labels them. */
export type CaptureDevices = Partial<Record<CaptureKind, string>>

/** A page that uses the microphone or the camera, asks for them, or was refused them. */
export type PageCapture = {
  targetId: string
  /** The origin of the page's address. Empty if it has none. */
  origin: string
  /** The host and port that ask for access, otherwise those of the page. Empty if there are none. */
  site: string
  using: CaptureKinds
  paused: boolean
  /** Whether everything that the page captures can be paused. */
  pausable: boolean
  /** The page didn't stop when the person wanted it to. Reloading it helps. */
  unstoppable: boolean
  /** What the page is asking the person for. */
  ask: CaptureKinds | null
  /** Refused without asking, since the person hadn't just used the page, or an agent had. */
  refused: (CaptureKinds & { isAgents?: boolean }) | null
  /** Refused because the person has blocked the site. */
  blocked: CaptureKinds | null
  /** The device that the system doesn't let the app use. */
  system: 'microphone' | 'camera' | null
  settings: Record<CaptureKind, CaptureSetting>
  /** The devices that the person chose for the site. */
  devices: CaptureDevices
}
