import path from 'node:path'
import { type AppLinkKind, filePathOfTesselwickLink, SCHEMES, tesselwickLinkOf } from '@tesselwick/shared/app-links.ts'
import { chatFilePathFromHref, isChatFileHref, normalizeChatFilePath } from '@tesselwick/shared/chat-file-hrefs.ts'
import { filesNamedIn, linkTargetsIn } from '@tesselwick/workspace/lib/chat-list/rows/reply-links.ts'
import type { ChatPathServices } from '@tesselwick/workspace/lib/chats/paths/path-services.ts'
import { resolvePlaces, type Place } from '@tesselwick/workspace/lib/chats/paths/resolve-places.ts'
import type { ChatId } from '@tesselwick/workspace/lib/ids/folder-name.ts'
import { projectOfLink } from '@tesselwick/shared/project-names.ts'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { memoryFolder } from '@tesselwick/workspace/lib/files/open-places.ts'
import { readFile } from '../../base/files/own-data.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { memoryNamed } from '../../memories/memories.ts'
import { listProjects } from '../../projects/projects/read-projects.ts'
import { SKILL_NAMES } from '../../base/skills/skill-record.ts'
import { appsSource, skillsSource } from '../../base/turns/setup-sources.ts'

/** A link as it is written in the reply, and why a click on it would open nothing. */
type BrokenLink = { link: string; reason: string }

type Target = { opens: 'file'; path: string } | { opens: 'address'; name: string; noun: AppLinkKind } | { opens: 'nothing' }

/** Returns what a window would open for a link's target. Returns nothing for links that it doesn't handle itself, such as web addresses. */
function readTarget(target: string): Target | undefined {
  const scheme = /^[a-z][a-z\d+.-]*:/i.exec(target.trim())?.[0].toLowerCase()
  if (scheme !== undefined && SCHEMES.has(scheme)) {
    const path = filePathOfTesselwickLink(target)
    if (path !== undefined) return { opens: 'file', path: normalizeChatFilePath(path) }
    const link = tesselwickLinkOf(target)
    return link ? { opens: 'address', name: link.name, noun: link.kind } : { opens: 'nothing' }
  }
  if (isChatFileHref(target)) return { opens: 'file', path: chatFilePathFromHref(target) }
  if (scheme !== 'file:' || !URL.canParse(target)) return undefined
  return { opens: 'file', path: chatFilePathFromHref(new URL(target).pathname.replace(/^\/(?=[a-z]:\/)/i, '')) }
}

/** Returns every link of a reply that would open nothing, without repeats. Web addresses aren't checked. */
export async function brokenLinksIn({
  chatId,
  services,
  text,
}: {
  chatId: ChatId
  services: ChatPathServices
  text: string
}): Promise<BrokenLink[]> {
  const files = (await filesNamedIn(text)).map((path) => ({ link: path, path }))
  const addresses: { link: string; name: string; noun: AppLinkKind }[] = []
  const refused: BrokenLink[] = []
  for (const link of await linkTargetsIn(text)) {
    const target = readTarget(link)
    if (target?.opens === 'file') files.push({ link, path: target.path })
    if (target?.opens === 'address') addresses.push({ link, name: target.name, noun: target.noun })
    if (target?.opens === 'nothing') refused.push({ link, reason: 'not an address the app opens' })
  }
  const [missing, gone] = await Promise.all([
    missingFiles({ chatId, files, services }),
    Promise.all(
      addresses.map(async ({ link, ...thing }) => {
        const reason = await missingThing(thing)
        return reason === undefined ? [] : [{ link, reason }]
      }),
    ),
  ])
  const seen = new Set<string>()
  return [...missing, ...refused, ...gone.flat()].filter(({ link }) => !seen.has(link) && seen.add(link))
}

type FileLink = { link: string; path: string }

async function missingFiles({
  chatId,
  files,
  services,
}: {
  chatId: ChatId
  files: readonly FileLink[]
  services: ChatPathServices
}): Promise<BrokenLink[]> {
  const asked = files.map(({ link, path }) => ({ link, path, plain: withoutEnd(path) }))
  const places = await resolvePlaces({ chatId, filePaths: asked.map(({ plain }) => plain) }, services)
  return asked.flatMap(({ link, path, plain }) => {
    const isFolder = path.length > 1 && path.endsWith('/')
    const { is } = places.get(plain) ?? {}
    // Nothing can be said about a file whose disk doesn't answer.
    const opens = is === 'unknown' || is === 'folder' || (is === 'file' && !isFolder)
    return opens && !places.get(plain)?.isClosed ? [] : [{ link, reason: whyNothingOpens({ isFolder, places, plain }) }]
  })
}

const withoutEnd = (path: string) => (path.length > 1 ? path.replace(/\/+$/, '') || '/' : path)

function whyNothingOpens({ isFolder, places, plain }: { isFolder: boolean; places: ReadonlyMap<string, Place>; plain: string }): string {
  if (plain.split(/[/\\]/).includes('..')) return 'the app opens no link through `..`: write the path without it'
  // The variable may well work in the agent's shell.
  if (/^\$\{?\w/.test(plain)) return 'the app opens no link with a shell variable: write the full path'
  if (places.get(plain)?.isClosed) return 'in a place that this chat may not open'
  return isFolder ? 'no folder there' : 'no file there'
}

/** Sections of the app's guide for agents that list what a link can name. */
const GUIDE_SECTIONS = { screen: 'Screens', settings: 'Settings' }

/** A date, some words and a suffix. A shortened id can also stand for its chat, so it isn't checked. */
const WHOLE_CHAT_ID = /^\d{4}-\d{2}-\d{2}-[a-z\d-]*[a-z\d]{4,}$/

/** Returns why a link would find nothing by that name. Returns nothing if the thing exists or can't be checked. */
async function missingThing({ name, noun }: { name: string; noun: AppLinkKind }): Promise<string | undefined> {
  switch (noun) {
    case 'app': {
      const source = appsSource()
      if (!source) return undefined
      const [{ apps, invalid }, known] = await Promise.all([source.listApps(), source.catalogSlugs()])
      return [...apps, ...invalid].some(({ slug }) => slug === name) || known.includes(name) ? undefined : 'no app by that name'
    }
    case 'chat':
      return !WHOLE_CHAT_ID.test(name) || resolveChat(name) ? undefined : 'no chat by that id'
    case 'memory':
      return (await memoryNamed(memoryFolder(), name)) ? undefined : 'no memory by that name'
    case 'project':
      return projectOfLink(await listProjects(), name) ? undefined : 'no project by that id or name'
    case 'screen':
    case 'settings': {
      const names = await guideNames(GUIDE_SECTIONS[noun])
      return !names.size || names.has(noun === 'screen' ? name : name.toLowerCase())
        ? undefined
        : `no ${noun === 'screen' ? 'screen' : 'setting'} by that name`
    }
    case 'skill':
      return (await skillsSource()?.hasSkill(name)) === false ? 'no skill by that name' : undefined
    case 'task':
      return undefined
  }
}

/** Returns the names that a section of the app's guide lists in backticks inside parentheses. */
async function guideNames(section: string): Promise<ReadonlySet<string>> {
  const file = path.join(getWorkspaceConfig().systemSkillsDir, SKILL_NAMES.tesselwickGuide, 'reference.md')
  const guide = await readFile(file, 'utf8').catch(() => '')
  const text = guide.split(/^## /m).find((each) => each.split('\n', 1)[0].trim() === section) ?? ''
  const listed = text.match(/\([^()]*\)/g) ?? []
  return new Set(listed.flatMap((inside) => Array.from(inside.matchAll(/`([\w.:-]+)`/g), ([, name]) => name)))
}
