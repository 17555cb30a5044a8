import { messageOf } from '@tesselwick/shared/message-of.ts'
import type { AtStake, EndingScope } from '../../../src/shared/at-stake.ts'
import { downloadedOffice, installPinned, type Progress } from './install.ts'
import type { NoOffice, OfficeInstall } from './office-install.ts'
import { findOwnOffice } from './own-office.ts'
import { OFFICE_VERSION, officeMajor, PINNED_RELEASE, type OfficeRelease } from './release.ts'

type OfficeServices = { release?: OfficeRelease; ownOffice?: typeof findOwnOffice }

let installing: Promise<OfficeInstall | NoOffice> | undefined

/**
 * The LibreOffice to run: the pinned version if it is downloaded, or the person's own, or else the pinned version after downloading it now.
 * Everybody who asks during a download waits for it, but only the first gets progress reports.
 */
export async function ensureOffice(
  progress: Progress = () => {},
  { ownOffice = findOwnOffice, release = PINNED_RELEASE }: OfficeServices = {},
): Promise<OfficeInstall | NoOffice> {
  try {
    const found = downloadedOffice(release) ?? (await ownOffice(release.version))
    if (found) return found
    installing ??= installPinned(release, progress).finally(() => (installing = undefined))
    return await installing
  } catch (error) {
    return { reason: messageOf(error) }
  }
}

/** The download and installation that is under way. */
export const officeInstall = ({ kind }: EndingScope): AtStake[] =>
  kind === 'app' && installing ? [{ kind: 'install', name: 'LibreOffice', fate: 'continues' }] : []

/** What an office command says if there is no LibreOffice. */
export const officeUnavailable = (reason: string): string =>
  `office: there is no LibreOffice to use here: ${reason}. If the work needs it, ask the person to install LibreOffice ${officeMajor(OFFICE_VERSION).join('.')} or later, and run this again.`
