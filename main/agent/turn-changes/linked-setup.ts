import path from 'node:path'
import { isAtOrIn } from '@tesselwick/shared/host-path-within.ts'
import { MEMORY_FOLDER_NAME, PROJECT_FILE_NAME, SKILLS_FOLDER_NAME } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import { linkTarget, stepsTo } from '../../base/disks/silent-disks.ts'
import { idOf } from '../../file-versions/places/on-disk.ts'
import { entriesAt } from '../../permissions/places/host-paths.ts'
import { PROJECTS_FOLDER_NAME } from '../../projects/projects/project.ts'

/** `at`: where it really is. `isWhole`: what was changed is all of it, or its text, and not something on the way there. */
type Linked = { steps: readonly [folder: string, name: string]; at: string; isWhole: boolean }

/** The file in each thing that chats are told of. A memory is one itself. */
const TEXT_IN = { [MEMORY_FOLDER_NAME]: '', [PROJECTS_FOLDER_NAME]: PROJECT_FILE_NAME, [SKILLS_FOLDER_NAME]: 'SKILL.md' }

/**
 * Returns a function for the memories, skills and projects' instructions that a change at a place has changed: because links lead there, because
 * it is on the way to them, or because the same file has another name there. `gone` has the names of memories that may be gone.
 */
export async function findLinkedSetup(root: string, gone: readonly string[]): Promise<(place: string, id?: string) => Linked[]> {
  const [byPlace, byFile] = [new Map<string, Linked[]>(), new Map<string, Linked[]>()]
  /** Linked skills have other files, too. */
  const skills: Linked[] = []
  const look = async (folder: string, name: string, text: string, around: readonly string[]) => {
    const own = wayOn(around, name)
    const way = text ? wayOn(own, text) : own
    const [at, file] = [own.at(-1) ?? '', way.at(-1) ?? '']
    const thing = { steps: [folder, name], at } as const
    for (const place of way)
      if (!isAtOrIn(place, root)) byPlace.getOrInsert(place, []).push({ ...thing, isWhole: place === at || place === file })
    if (folder === SKILLS_FOLDER_NAME && at !== path.join(root, folder, name)) skills.push({ ...thing, isWhole: false })
    const id = await idOf(file)
    if (id !== undefined) byFile.getOrInsert(id, []).push({ ...thing, isWhole: true })
  }
  for (const [folder, text] of Object.entries(TEXT_IN)) {
    const found = (await entriesAt(path.join(root, folder))).map(({ name }) => name)
    const names = new Set(folder === MEMORY_FOLDER_NAME ? [...found, ...gone] : found)
    const around = wayTo(path.join(root, folder))
    await Promise.all(Array.from(names, (name) => look(folder, name, text, around)))
  }
  return (place, id) => [
    ...(byPlace.get(place) ?? []),
    ...((id !== undefined && byFile.get(id)) || []),
    ...skills.filter(({ at }) => isAtOrIn(at, place)),
  ]
}

const wayTo = (place: string) => Array.from(stepsTo(place), ({ at }) => at)
/** Most names are no links, so the way around them is walked only once. */
function wayOn(around: readonly string[], name: string): string[] {
  const place = path.join(around.at(-1) ?? '', name)
  return [...around, ...(linkTarget(place) === undefined ? [place] : wayTo(place))]
}
