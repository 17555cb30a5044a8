import { movedFilesAddress } from '../../../../shared/files-addresses.ts'
import { getTabRouters } from '../../tabs/app-tabs/strip-routers.ts'
import { groupTabRouters } from '../../tabs/routers/group-routers.ts'
import { readdressRouter } from '../../tabs/routers/create-tab-router.ts'
import { followMovedFiles, pathAfter, tellMoved } from '../live/moved-files.ts'

// Editors also tell of files that they find elsewhere.
followMovedFiles((moved) => {
  const where = (path: string) => pathAfter(moved, path) ?? path
  for (const router of [...getTabRouters().values(), ...groupTabRouters()])
    readdressRouter(router, (href) => movedFilesAddress(href, where))
})

/** Lets everything that this window shows of a moved file or folder follow it. What is open stays open, at its new address. */
export const followMoved = tellMoved
