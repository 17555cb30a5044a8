import { randomUUID } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { textAt } from '@tesselwick/shared/processes/text-at.ts'
import { holdWithin } from '@tesselwick/workspace/lib/files/held-folder.ts'
import { removeTree } from '../../base/files/remove-tree.ts'
import { entriesBelow } from '../../base/files/entries-below.ts'
import { writeWholeFile } from '../../base/files/write-whole-file.ts'

// LibreOffice runs only once for each profile folder: a second instance passes its work to the first and ends. So every run gets its own
// fresh copy of a template.

type ProfileSetting = { path: string; name: string; value: string }

const FORMULA_LOAD = '/org.openoffice.Office.Calc/Formula/Load'
const SCRIPTING = '/org.openoffice.Office.Common/Security/Scripting'

export const PROFILE_SETTINGS: readonly ProfileSetting[] = [
  // Always recalculate. Otherwise LibreOffice returns the values that the last program left in the cells.
  { path: FORMULA_LOAD, name: 'OOXMLRecalcMode', value: '0' },
  { path: FORMULA_LOAD, name: 'ODFRecalcMode', value: '0' },
  // Documents that the agent received must not run or load anything.
  { path: SCRIPTING, name: 'DisableMacrosExecution', value: 'true' },
  { path: SCRIPTING, name: 'MacroSecurityLevel', value: '3' },
  { path: SCRIPTING, name: 'BlockUntrustedRefererLinks', value: 'true' },
  // Both mean "never", but with different numbers.
  { path: '/org.openoffice.Office.Calc/Content/Update', name: 'Link', value: '1' },
  { path: '/org.openoffice.Office.Writer/Content/Update', name: 'Link', value: '0' },
  { path: '/org.openoffice.Setup/Office', name: 'ooSetupInstCompleted', value: 'true' },
  { path: '/org.openoffice.Office.Common/Misc', name: 'FirstRun', value: 'false' },
]

const registryFile = (profile: string): string => path.join(profile, 'user', 'registrymodifications.xcu')

/**
 * Names the build that made the profile. Without this file, LibreOffice takes the profile for another build's, sets it up again and
 * restarts. Every run with a fresh profile would have to wait for that.
 */
const buildFile = (profile: string): string => path.join(profile, 'user', 'extensions', 'buildid')

/** The form that LibreOffice expects after `-env:UserInstallation=`. */
export const profileUrl = (profile: string): string => pathToFileURL(profile).href

/** `build` is the one that `soffice --version` prints, if known. */
export async function writeProfileTemplate(folder: string, build?: string): Promise<void> {
  await mkdir(path.dirname(build ? buildFile(folder) : registryFile(folder)), { recursive: true })
  writeWholeFile(registryFile(folder), registryModifications())
  if (build) writeWholeFile(buildFile(folder), build)
}

export const isProfileOf = (profile: string, build: string | undefined): boolean => !build || textAt(buildFile(profile)) === build

const registryModifications = (): string =>
  [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<oor:items xmlns:oor="http://openoffice.org/2001/registry" xmlns:xs="http://www.w3.org/2001/XMLSchema" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance">',
    ...PROFILE_SETTINGS.map(
      ({ name, path: node, value }) =>
        `<item oor:path="${escapeXml(node)}"><prop oor:name="${name}" oor:op="fuse"><value>${value}</value></prop></item>`,
    ),
    '</oor:items>',
    '',
  ].join('\n')

const escapeXml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

/**
 * Whether a profile still has the app's settings. LibreOffice writes its own settings to the same file when it ends, and a changed one
 * would affect all later runs.
 */
export function profileKeepsSettings(profile: string): boolean {
  const written = textAt(registryFile(profile))
  return PROFILE_SETTINGS.every(({ name, path: node, value }) => {
    const start = `<item oor:path="${escapeXml(node)}"><prop oor:name="${name}"`
    const found = new RegExp(`${RegExp.escape(start)}(?:\\s[^>]*)?><value>([^<]*)</value>`).exec(written)
    return found?.[1] === value
  })
}

/** The setting for workbooks of Excel: 0 always computes them when they are opened, 1 never does. */
const RECALCULATES = /(?<before><prop oor:name="OOXMLRecalcMode"[^>]*><value>)0/

type FreshProfile = { folder: string; url: string; remove: () => Promise<void> }

/** Creates the profile for one run. The caller removes it afterwards. With `keepsValues`, workbooks aren't computed when they are opened. */
export async function freshProfile(
  template: string,
  tempRoot: string,
  { keepsValues = false }: { keepsValues?: boolean | undefined } = {},
): Promise<FreshProfile> {
  const folder = path.join(tempRoot, `office-profile-${randomUUID()}`)
  const remove = () => removeTree(folder)
  try {
    await mkdir(tempRoot, { recursive: true })
    const files = await filesOfProfile(template)
    const registry = path.relative(template, registryFile(template))
    if (keepsValues) files.set(registry, String(files.get(registry)).replace(RECALCULATES, '$<before>1'))
    for (const [file, content] of files) await putInNewFolder(tempRoot, path.join(folder, file), content)
  } catch (error) {
    await remove()
    throw error
  }
  return { folder, url: profileUrl(folder), remove }
}

/** The files of a profile, keyed by their paths in it. Even if the template is missing or incomplete, the run gets the app's settings. */
async function filesOfProfile(template: string): Promise<Map<string, string | Uint8Array>> {
  const files = new Map<string, string | Uint8Array>([[path.relative(template, registryFile(template)), registryModifications()]])
  const entries = await entriesBelow(template)
  for (const entry of entries) {
    const file = path.join(entry.parentPath, entry.name)
    if (entry.isFile()) files.set(path.relative(template, file), await readFile(file))
  }
  return files
}

/** Writes a file where programs of the agent may be working too, without following links that they could have put there. */
async function putInNewFolder(root: string, file: string, content: string | Uint8Array): Promise<void> {
  using folder = holdWithin(root, path.dirname(file), { make: true })
  await writeFile(folder.at(path.basename(file)), content, { flag: 'wx' })
}
