import { getCaptureUrl } from '../../../shared/app-files.ts'
import type { Capture } from '../../../shared/captures.ts'

/** The address of a capture's picture or thumbnail. */
export const captureUrl = ({ name, stamp }: Capture, size?: 'thumb'): string => getCaptureUrl(name, stamp, size)
