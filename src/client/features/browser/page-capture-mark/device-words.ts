import { CAPTURE_KINDS, type CaptureKind, type CaptureKinds, type CaptureSetting } from '../../../../shared/browser/captures.ts'

export const DEVICE_NAMES: Readonly<Record<CaptureKind, string>> = { audio: 'Microphone', video: 'Camera' }
export const SETTING_LABELS: Readonly<Record<CaptureSetting, string>> = { allow: 'Always allow', ask: 'Ask', block: 'Never allow' }

/** Names devices in words, such as "microphone and camera". */
export const deviceWords = (kinds: CaptureKinds): string =>
  CAPTURE_KINDS.filter((kind) => kinds[kind])
    .map((kind) => DEVICE_NAMES[kind].toLowerCase())
    .join(' and ')

/** The system's name for a device, without the vendor and product numbers in "USB Camera (046d:0825)". */
export const deviceName = (label: string): string => label.replace(/\s*\([\da-f]{4}:[\da-f]{4}\)$/i, '')
