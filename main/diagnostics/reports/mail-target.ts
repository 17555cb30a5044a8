import { openWithHere } from '../../files/open-with/open-with-here.ts'
import { getCaptureEnvironment } from '../exceptions/environment.ts'

/** The program in which this computer writes mail; nothing where there is none. */
export async function mailTarget(): Promise<{ name: string; iconUrl: string | null } | undefined> {
  const { openWith } = openWithHere(getCaptureEnvironment().userDataDir)
  const { appName, iconUrl } = await openWith.programFor({ scheme: 'mailto' })
  return appName === null ? undefined : { name: appName, iconUrl }
}
