import { readFile } from 'node:fs/promises'
import path from 'node:path'
import type { AppLinkKind } from '@tesselwick/shared/app-links.ts'
import { projectOfLink } from '@tesselwick/shared/project-names.ts'
import { resolveChat } from '@tesselwick/workspace/lib/chats/chat-index.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { memoryFolder, memoryNamed } from '../../memories/memories.ts'
import { listProjects } from '../../projects/projects/read-projects.ts'
import { SKILL_NAMES } from '../../base/skills/skill-record.ts'
import { appsSource, skillsSource } from '../request/setup-sources.ts'

/** In the reference of the skill that tells the agent of the app itself: what a link can name. */
const GUIDE_SECTIONS = { screen: 'Screens', settings: 'Settings' }

/** The day, some words and a suffix. The start of one may stand for its chat, too, and is not judged. */
const WHOLE_CHAT_ID = /^\d{4}-\d{2}-\d{2}-[a-z\d-]*[a-z\d]{4,}$/

/** Why there is nothing by that name for a link to open, or nothing where there is, or nobody can tell. */
export async function missingThing({ name, noun }: { name: string; noun: AppLinkKind }): Promise<string | undefined> {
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
      // A page of the settings opens however its name is written.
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

/** The names that a section of the app's own guide lists: in backticks, inside parentheses. */
async function guideNames(section: string): Promise<ReadonlySet<string>> {
  const file = path.join(getWorkspaceConfig().systemSkillsDir, SKILL_NAMES.tesselwickGuide, 'reference.md')
  const guide = await readFile(file, 'utf8').catch(() => '')
  const text = guide.split(/^## /m).find((each) => each.split('\n', 1)[0].trim() === section) ?? ''
  const listed = text.match(/\([^()]*\)/g) ?? []
  return new Set(listed.flatMap((inside) => Array.from(inside.matchAll(/`([\w.:-]+)`/g), ([, name]) => name)))
}
