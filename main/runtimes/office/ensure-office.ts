import { messageOf } from '@tesselwick/shared/message-of.ts'
import { fetchProgram } from '../../shell/fetched-programs.ts'
import { downloadedOffice } from './install.ts'
import type { NoOffice, OfficeInstall } from './office-install.ts'
import { findOwnOffice } from './own-office.ts'
import type { Progress } from '../releases/install-release.ts'
import type { Release } from '../releases/release.ts'
import { MINIMUM_OFFICE_VERSION, PINNED_RELEASE } from './release.ts'

type OfficeServices = { release?: Release; ownOffice?: typeof findOwnOffice; install?: (progress: Progress) => Promise<void> }

/** The LibreOffice to run: the pinned version if it is downloaded, or the person's own, or else the pinned version after downloading it. */
export async function ensureOffice(
  progress: Progress = () => {},
  {
    install = (tell) => fetchProgram()('LibreOffice', tell),
    ownOffice = () => findOwnOffice(MINIMUM_OFFICE_VERSION),
    release = PINNED_RELEASE,
  }: OfficeServices = {},
): Promise<OfficeInstall | NoOffice> {
  try {
    const found = downloadedOffice(release) ?? (await ownOffice())
    if (found) return found
    await install(progress)
    return downloadedOffice(release) ?? { reason: 'it was removed again' }
  } catch (error) {
    return { reason: messageOf(error) }
  }
}

/** What an office command says if there is no LibreOffice. */
export const officeUnavailable = (reason: string): string =>
  `office: there is no LibreOffice to use here: ${reason}. If the work needs it, ask the person to install LibreOffice ${MINIMUM_OFFICE_VERSION} or later, and run this again.`
