import { useComputerPlaces } from '../folders/computer-places.ts'
import type { Volume } from './crumbs.ts'

/** The disks and cloud folders of this computer. Undefined until they are known. */
export const useComputerVolumes = (): readonly Volume[] | undefined => useComputerPlaces()?.volumes
