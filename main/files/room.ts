import path from 'node:path'
import { COMPUTER_FILE_HOST, FILE_OPEN_ICON_HOST, LIVE_PAGE_HOST, SITE_ICON_HOST } from '../../src/shared/app-files.ts'
import { z } from 'zod'
import { distinct } from '../base/live-read.ts'
import { procedure } from '../base/procedures.ts'
import { lookingAtDisks } from '../base/disks/silent-disks.ts'
import { getWorkspaceConfig } from '../base/workspace-config.ts'
import type { Room } from '../room.ts'
import { identityOf } from '../base/files/identity.ts'
import { createFileActionProcedures } from './actions/procedures.ts'
import { createPlacingNotes, type CutOffPlacing } from './actions/placing-notes.ts'
import { fileActionServices, type FileActionServices } from './actions/services.ts'
import { createComputerFileHost } from './computer-file-host.ts'
import { createDatabaseProcedures } from './databases/procedures.ts'
import { findOnDisk } from './disk/find-on-disk.ts'
import { whenDisksAnswer } from './disk/when-disk-answers.ts'
import { filePictures } from './file-pictures.ts'
import { finishLeftovers, type LeftoversStore } from './finder-placing/leftovers.ts'
import { createOpenWithProcedures } from './open-with/procedures.ts'
import { createFileOpenIconHost } from './open-with/stored-icons.ts'
import { newerThanPage } from './loaded-pages.ts'
import { openWithHere } from './open-with/open-with-here.ts'
import { createComputerProcedures } from './procedures.ts'
import { foundationBlock } from './scheme/foundation.ts'
import { createLivePageHost } from './scheme/live-page-host.ts'
import { PageIconsSchema, rememberPageIcon } from './sites/page-icon.ts'
import { createSiteIconHost, siteIconDeps, type SiteIconSetting } from './sites/site-icon-host.ts'
import { finishCutOffWrites, keepEarlierText } from './text/cut-off-writes.ts'
import { createFileProcedures } from './text/procedures.ts'

type RoomServices = Pick<FileActionServices, 'pathKey' | 'viewRule'> &
  SiteIconSetting & {
    leftovers: LeftoversStore
    /** Tells the person of copying or moving that ended with the app. */
    tellOfCutOff: (placing: CutOffPlacing) => void
    /** Tells the person about an earlier text that survived because the app ended in the middle of a save. */
    tellOfEarlierText: (given: { file: string; at: string }) => void
  }

/** The system's trash is only available once the first window is there, and that window needs the computer for itself at first. */
const LATER_MS = 10_000
/** The longest that the app goes on for what it deletes or restores, on disks that answer. */
const FINISHED_WITHIN_MS = 5 * 60_000

/** `viewRule` says which files the app shows, for the open workspace. `leftovers` keeps the record of unfinished copies. */
export function filesRoom(above: RoomServices) {
  const placingNotes = createPlacingNotes(() => path.join(above.userDataDir(), 'placing-under-way'))
  const services = fileActionServices({ ...above, placingNotes })
  const identity = async (at: string) => {
    await whenDisksAnswer([at], services.disk)
    return identityOf(at)
  }
  const finish = () => finishLeftovers(services.leftovers, { identity, trash: services.moveToTrash })
  const finishWrites = (offer?: typeof offerEarlierText) =>
    finishCutOffWrites({ disk: services.disk, offer, userDataDir: above.userDataDir() })
  const offerEarlierText = async (file: string, old: Uint8Array) => above.tellOfEarlierText({ file, at: await keepEarlierText(file, old) })
  const pictures = filePictures({ ...above, disk: services.disk })
  const programs = onFirstUse(() => openWithHere(above.userDataDir()))
  const openWith = createOpenWithProcedures(() => programs().openWith)
  const siteIcons = onFirstUse(() => siteIconDeps(above))
  return {
    gives: [lookingAtDisks.from(findOnDisk)],
    hosts: {
      [COMPUTER_FILE_HOST]: createComputerFileHost({ ...services, previews: pictures.previews }),
      [FILE_OPEN_ICON_HOST]: createFileOpenIconHost(() => programs().iconDirectory),
      [SITE_ICON_HOST]: createSiteIconHost(siteIcons),
    },
    openHosts: { [LIVE_PAGE_HOST]: createLivePageHost() },
    procedures: {
      browser: {
        /** Returns whether the site's icon may have changed. */
        rememberPageIcon: procedure.input(PageIconsSchema).handler(({ input }) => rememberPageIcon(input, siteIcons())),
      },
      files: {
        ...createFileActionProcedures(services),
        ...createFileProcedures(services),
        ...pictures.procedures,
        ...openWith.files,
        databases: createDatabaseProcedures(services),
        /** Tells when files change that a page has loaded from this computer, besides its own. */
        newerThanPage: procedure
          .input(z.object({ targetId: z.string() }))
          .handler(({ input, signal = new AbortController().signal }) => distinct(newerThanPage(input.targetId, services.disk, signal))),
        /** Goes into the head of pages that ask for it while they are being written. */
        pageFoundation: procedure.handler(() => foundationBlock(getWorkspaceConfig().registryDir)),
      },
      mac: openWith.mac,
      utils: openWith.utils,
      workspace: { computer: createComputerProcedures(above.viewRule) },
    },
    holds: (scope) => placingNotes.holds(scope),
    leaving: () => [{ name: 'deletions and undo', withinMs: FINISHED_WITHIN_MS, run: () => services.unfinished.finish() }],
    // Whatever needs the trash waits for the second run.
    async starts() {
      await Promise.all([finish(), finishWrites()])
    },
    follows() {
      const later = setTimeout(() => {
        void finish()
        for (const placing of placingNotes.takeCutOff()) above.tellOfCutOff(placing)
        void finishWrites(offerEarlierText)
        void programs().openWith.warmCommonFileOpenTargets()
      }, LATER_MS).unref()
      return () => clearTimeout(later)
    },
  } satisfies Room
}

/** Delays making a value until it is used. The rooms are made before the folder for the app's own data is known. */
function onFirstUse<Value>(make: () => Value): () => Value {
  let made: Value | undefined
  return () => (made ??= make())
}
