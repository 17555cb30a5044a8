/*
 * Turns folder grants, the apps source and the skill list into plain text for the model. The
 * exported functions are independent of each other and keep no state. The apps text takes the
 * longest path: the list and the directory are loaded together, then the guides of connected apps,
 * which are fitted into one shared budget in list order. Folder paths, app names and error
 * messages pass through `line` before they enter a row.
 */
import type { FolderReach } from '../../permissions/grants/mounted-folder.ts'
import { shellPath } from '../../shell/paths/spelling.ts'
import { carried, enclosed, line } from '../../base/turns/system-note.ts'
import { instructionsInContext } from '../notes/texts/standing.ts'
import { appsSource, type AppsSource, type ListedApp, type ListedSkill, type RenderSkillCatalog } from '../../base/turns/setup-sources.ts'

// The parts of a session's first message about folders, apps and skills. Later changes are told with later messages.

export function foldersContextText(folders: FolderReach): string {
  // Only read-only access is spelled out; a row without a remark means more than reading. With no
  // folders the heading stands alone.
  const rows = Object.values(folders).map(
    ({ access, path }) => `- \`${line(shellPath(path))}\`${access === 'read-only' ? ' (you can read it, not change it)' : ''}`,
  )
  return [
    'Folders of this computer that you reach. Private places inside them can be closed; a refusal then says what to ask for:',
    ...rows,
  ].join('\n')
}

/** Returns nothing if there is no apps room. */
export async function buildAppsContextText(): Promise<string | undefined> {
  const source = appsSource()
  if (!source) return undefined
  // Neither call needs the other, so they run side by side; if one fails, the whole text fails.
  const [{ apps, invalid }, directory] = await Promise.all([source.listApps(), source.catalogSlugs()])
  // Broken manifests get rows too, so the text for no apps appears only when both lists are empty.
  const rows = [...apps.map(appRow), ...invalid.map(({ message, slug }) => `- ${line(slug)}: broken manifest, ${line(message)}`)]
  const list = rows.length
    ? [
        'Apps in this workspace, by the id the `tesselwick app` command names each by (`tesselwick app list` for the current standing):',
        ...rows,
      ].join('\n')
    : 'No apps are connected yet. An app is a service you reach with the `tesselwick app` command once it is set up with it.'
  const known = `The directory (\`tesselwick app catalog <words>\`) knows these services and how they are reached: ${directory.join(', ')}.`
  const connected = apps.filter(({ isConnected }) => isConnected)
  // An array, so that without a connected mcp app nothing is joined in and no blank section is
  // left.
  const servers = connected.some(({ type }) => type.startsWith('mcp')) ? [HOW_SERVERS_ARE_REACHED] : []
  // `Promise.all` keeps the order of `connected` whichever guide arrives first, so the same guides
  // win the budget each time.
  const guides = await Promise.all(
    connected.map(async ({ name, slug }) => ({ slug, text: await appInstructionsText({ name, slug }, source) })),
  )
  return [`${list}\n${known}`, ...servers, ...withinBudget(guides)].join('\n\n').trimEnd()
}

const HOW_SERVERS_ARE_REACHED =
  "Of an mcp app, `tesselwick app tools <id>` lists what it can do, and `tesselwick app call <id> <tool> '<json>'` runs one."

/** The most that all apps' guides may take in every request. Guides beyond that are given before an app's first call. */
const GUIDES_BUDGET = 100_000

/**
 * Guides are taken whole or not at all, first come first served. With lengths of 60,000, 50,000
 * and 30,000 the first leaves 40,000, the second is put aside, and the third still fits and leaves
 * 10,000.
 */
function withinBudget(guides: readonly { slug: string; text: string | undefined }[]): string[] {
  let room = GUIDES_BUDGET
  const told: string[] = []
  const left: string[] = []
  for (const { slug, text } of guides) {
    // An app without a guide is passed over silently; naming it as left out would send the model
    // to a guide that does not exist.
    if (text === undefined) continue
    if (text.length > room) left.push(line(slug))
    else {
      told.push(text)
      room -= text.length
    }
  }
  return left.length ? [...told, `\`tesselwick app guide <id>\` prints the guides that found no room here: ${left.join(', ')}.`] : told
}

function appRow({ account, name, slug, standing, type, url }: ListedApp): string {
  // A web app without an address falls back to its bare type.
  const kind = type === 'web' && url !== undefined ? `web at ${line(url)}` : line(type)
  return `- ${line(slug)} (${line(name)}, ${account ? `whose account the user calls "${line(account)}", ` : ''}${kind}): ${line(standing)}`
}

/** Returns the guide of a connected app, marked as text by others that speaks only for that app. */
async function appInstructionsText(
  { name, slug }: Pick<ListedApp, 'name' | 'slug'>,
  { readAppGuide }: Pick<AppsSource, 'readAppGuide'>,
): Promise<string | undefined> {
  const guide = instructionsInContext({ file: `\`tesselwick app guide ${line(slug)}\``, instructions: (await readAppGuide(slug)) ?? '' })
  return guide && `The instructions for "${line(name)}" (${line(slug)}), its guide:\n${enclosed('app_instructions', guide)}`
}

export function renderAvailableSkillsContext(skills: readonly ListedSkill[], renderSkillCatalog: RenderSkillCatalog): string {
  // Filtering comes first, so the counts that the renderer returns concern only skills the model
  // may load.
  const { omitted, shortened, text } = renderSkillCatalog(skills.filter(({ modelInvocable }) => modelInvocable))
  // A count of 0 yields `false` and is dropped. If both are 0, `cut` is empty and the final `trim`
  // removes the blank lines it would leave.
  const cut = [
    shortened > 0 &&
      `${shortened} description(s) were shortened to fit the skills context budget; a skill's full instructions come with loading it.`,
    omitted > 0 && `${omitted} further skill(s) were left out of this list entirely. \`load_skill\` still accepts them by name.`,
  ].filter((each) => each !== false)
  return [
    'The skills installed on this machine when this session started. Load one with `load_skill` by the exact name shown here.',
    carried(text),
    cut.join('\n'),
  ]
    .join('\n\n')
    .trim()
}
