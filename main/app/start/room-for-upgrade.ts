import { homedir } from 'node:os'
import { formatBytes } from '@tesselwick/shared/format-bytes.ts'
import { lackingDisk, type LackingRoom } from '../../../src/shared/upgrade-progress.ts'
import { logger } from '../../base/logger.ts'
import { runProgram } from '../../base/run-program.ts'
import { thisDisk } from '../../files/disk/disk.ts'
import { nameOfDisk } from '../../files/disk/refusing-disks.ts'
import { createComputerPlaces } from '../../files/places/places.ts'
import type { RoomNeeded } from '../../upgrades/room-needed.ts'
import { bytesLacking, isOtherDisk } from '../workspaces/folder-checks/free-space.ts'
import { askAboutRoom } from './upgrade-progress.ts'

/**
 * Makes sure that an upgrade has enough room before it begins. If not, asks the person until there is, or until they want to open the
 * workspace without their earlier chats. Returns why these have to wait, if so.
 */
export async function settleRoom(needed: readonly RoomNeeded[]): Promise<string | undefined> {
  for (let isStill = false; ; isStill = true) {
    const lacking = lackingRoom(needed)
    if (!lacking) return undefined
    const disk = await nameOfDisk(lacking.folder, { drives, platform: process.platform }).catch(() => undefined)
    const room: LackingRoom = { bytes: lacking.bytes, isStill, ...(disk && { disk }) }
    logger.warn(`The chats of earlier versions need ${room.bytes} more bytes on ${lackingDisk(room)}, so the person is asked`)
    if ((await askAboutRoom(room)) === 'without')
      return `There isn’t enough room on ${lackingDisk(room)}. Free up ${formatBytes(room.bytes)}, and then try again.`
  }
}

/** Returns the first folder whose disk has too little room, and how much is missing there. Folders on one disk share its room. */
function lackingRoom(needed: readonly RoomNeeded[]): RoomNeeded | undefined {
  const disks: RoomNeeded[] = []
  for (const { bytes, folder } of needed) if (disks.every((disk) => isOtherDisk(disk.folder, folder))) disks.push({ bytes, folder })
  return disks.map(({ bytes, folder }) => ({ bytes: bytesLacking(bytes, folder), folder })).find(({ bytes }) => bytes > 0)
}

const drives = () =>
  createComputerPlaces({
    disk: thisDisk,
    environment: process.env,
    home: homedir(),
    outputFolder: () => undefined,
    platform: process.platform,
    run: runProgram,
  }).computerDrives()
