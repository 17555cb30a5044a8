import { comparedPath } from '@tesselwick/shared/host-path-within.ts'
import { PLATFORM_OF, type OperatingSystem } from './os-conventions.ts'

/** Returns the only normal spelling of a path on its system, so that a folder is recognised however it was written. */
export const normalized = (path: string, os: OperatingSystem): string =>
  comparedPath(/^(?:[/\\]|[a-z]:)/i.test(path) ? path : `/${path}`, PLATFORM_OF[os])
