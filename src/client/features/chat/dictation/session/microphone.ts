export type ChosenMicrophone = { deviceId: string; label: string }
type Device = Pick<MediaDeviceInfo, 'deviceId' | 'kind' | 'label'>

/** The browser lists default devices a second time under these ids. */
const DEFAULTS = ['', 'default', 'communications']

/** The microphones among the system's devices that a person can choose from. */
export const pickableInputs = <Listed extends Device>(devices: readonly Listed[]): Listed[] =>
  devices.filter(({ deviceId, kind }) => kind === 'audioinput' && !DEFAULTS.includes(deviceId))

/** A microphone's name without the ids at its end, as in "USB Microphone (046d:0825)". */
export const microphoneName = (label: string) => label.replace(/\s*\([\da-f]{4}:[\da-f]{4}\)$/i, '') || 'Microphone'

/** The microphone to record from. Without a `deviceId`, it is the system's default. */
export function resolveMicrophone(
  chosen: ChosenMicrophone | undefined,
  devices: readonly Device[],
): { deviceId?: string; missing: boolean } {
  if (!chosen) return { missing: false }
  const inputs = pickableInputs(devices)
  // The id may change between sessions, so the name is compared too.
  const found =
    inputs.find(({ deviceId }) => deviceId === chosen.deviceId) ?? inputs.find(({ label }) => label !== '' && label === chosen.label)
  return found ? { deviceId: found.deviceId, missing: false } : { missing: true }
}

export type MicrophoneFailure = 'microphone-refused' | 'no-microphone' | 'microphone-busy' | 'capture-failed'

/** Thrown when a microphone can't be used. */
export class MicrophoneError extends Error {
  override name = 'MicrophoneError'
  readonly kind: MicrophoneFailure
  constructor(kind: MicrophoneFailure, options?: ErrorOptions) {
    super(`No recording: ${kind}`, options)
    this.kind = kind
  }
}

const KINDS: Readonly<Record<string, MicrophoneFailure>> = {
  NotAllowedError: 'microphone-refused',
  SecurityError: 'microphone-refused',
  NotFoundError: 'no-microphone',
  OverconstrainedError: 'no-microphone',
  AbortError: 'microphone-busy',
  NotReadableError: 'microphone-busy',
}

/** Turns a browser's error into the reason that matters to the person. */
export function microphoneErrorOf(cause: unknown): MicrophoneError {
  const name = isMediaError(cause) ? cause.name : ''
  return new MicrophoneError(Object.hasOwn(KINDS, name) ? KINDS[name] : 'capture-failed', { cause })
}

const isMediaError = (cause: unknown): cause is { name: string } =>
  cause instanceof DOMException || (cause instanceof Error && cause.name === 'OverconstrainedError')
