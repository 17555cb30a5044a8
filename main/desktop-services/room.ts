/*
 * Ties three things to the app's desktop: the procedures for updates, a one-time adoption of the
 * system's sidebar, and an icon for the output folder. `starts` returns what the adoption returns,
 * so its caller can wait for it or see it fail. `follows` only sets a timer and returns the
 * function that cancels it.
 */
import os from 'node:os'
import { logger } from '../base/logger.ts'
import { machinePreferencesIn } from '../base/preferences.ts'
import { runProgram } from '../base/run-program.ts'
import { thisDisk } from '../files/disk/disk.ts'
import { createComputerPlaces } from '../files/places/places.ts'
import { outputFolderPath } from '../permissions/places/output-folder.ts'
import type { Room } from '../room.ts'
import { adoptSystemSidebarOnce } from './file-manager/adopt-system-sidebar.ts'
import { updateProcedures } from './updates/procedures.ts'
import { appUpdater } from './updates/start-updates.ts'

/** The icon isn't urgent, so leave the computer free for the first window. */
const ICON_AFTER_MS = 10_000

/**
 * The caller drops this promise, so errors have to end here. The import is inside the `try`
 * because loading the module can fail as well.
 */
async function showOutputFolder() {
  try {
    const { ensureOutputFolderIcon } = await import('./file-manager/folder-icon/output-folder-icon.ts')
    await ensureOutputFolderIcon(outputFolderPath())
  } catch (error) {
    logger.warn('The output folder did not get its icon', error)
  }
}

/** Integrates the app into the system's desktop. */
export const desktopServicesRoom = {
  procedures: updateProcedures(appUpdater),
  starts({ userDataDir }) {
    const system = { platform: process.platform, home: os.homedir(), run: runProgram, disk: thisDisk }
    const { computerPlaces } = createComputerPlaces({ ...system, environment: process.env, outputFolder: () => undefined })
    return adoptSystemSidebarOnce({ ...system, computerPlaces, preferences: machinePreferencesIn(userDataDir) })
  },
  follows() {
    // `unref` keeps this timer from holding the process open. Clearing it later only helps before
    // it fires; an icon that is already being made is finished.
    const later = setTimeout(() => void showOutputFolder(), ICON_AFTER_MS).unref()
    return () => clearTimeout(later)
  },
} satisfies Room
