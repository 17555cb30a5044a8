import { openWithHere } from '../../files/open-with/open-with-here.ts'

/** The program in which this computer writes mail; nothing where there is none. */
export async function mailTarget(userDataDir: string): Promise<{ name: string; iconUrl: string | null } | undefined> {
  const { appName, iconUrl } = await openWithHere(userDataDir).openWith.programFor({ scheme: 'mailto' })
  return appName === null ? undefined : { name: appName, iconUrl }
}
