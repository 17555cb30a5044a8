import os from 'node:os'
import path from 'node:path'

/** From where to look for a missing folder: its own place, and the home folder with what lies in it. */
export const placesNear = (folder: string): string[] => [folder, path.join(os.homedir(), path.basename(folder))]

const TRASH = /[\\/](?:\.Trash(?:es|-\d+)?|Trash[\\/]files|\$Recycle\.Bin)[\\/]/i

/** Whether a place is in a trash, as its path tells. What is there was deleted, even if it can still be opened. */
export const isInTrash = (place: string): boolean => TRASH.test(place)
