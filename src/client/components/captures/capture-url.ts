import { getCaptureUrl } from '../../../shared/app-files.ts'
import type { Capture } from '../../../shared/captures.ts'

/** Where a capture's picture is drawn from, or the small one of it. */
export const captureUrl = ({ name, stamp }: Capture, size?: 'thumb'): string => getCaptureUrl(name, stamp, size)
