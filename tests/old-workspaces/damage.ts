import { existsSync, readdirSync, rmSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import type { OldChat, OldPerson } from './person.ts'
import { write, type OldPlace } from './writing.ts'

// What happens to workspaces in real life. Each function damages one thing in an old workspace, and returns what a launch can no longer
// show. Everything else must still be there, and what the function itself wrote must be kept somewhere.

/** Where each version keeps a chat's own files. */
function privateFolderOf(chat: OldChat, { rootDir }: OldPlace): string {
  const places = ['projects', 'chats', '.tesselwick/chats'].map((folder) => path.join(rootDir, folder, chat.id))
  return places.find(existsSync)!
}
function storeOf(chat: OldChat, place: OldPlace): string {
  const folder = privateFolderOf(chat, place)
  const found = readdirSync(folder, { recursive: true, encoding: 'utf8' }).find((name) => /(?:^|\/)(?:sessions|task|chat)\.db$/.test(name))
  return path.join(folder, found!)
}

/** A database damaged by a failing disk. */
export function damageStore(chat: OldChat, place: OldPlace): string {
  const noise = `${chat.id} was here. `.repeat(500)
  for (const suffix of ['-wal', '-shm']) rmSync(storeOf(chat, place) + suffix, { force: true })
  writeFileSync(storeOf(chat, place), noise)
  return noise
}

/** A sync service has downloaded a database's log, but not the database. Returns a function that adds the database. */
export function holdBackStore(chat: OldChat, place: OldPlace): () => void {
  const store = storeOf(chat, place)
  const away = path.join(place.userDataDir, `${chat.id}.away`)
  const hadLog = existsSync(`${store}-wal`)
  renameSync(store, away)
  if (!hadLog) write(`${store}-wal`, 'half a log')
  return () => {
    if (!hadLog) rmSync(`${store}-wal`)
    renameSync(away, store)
  }
}

/** Settings of which only the beginning was written. */
export function cutSettings(chat: OldChat, place: OldPlace): string {
  const folder = privateFolderOf(chat, place)
  const own = path.join(folder, '.tesselwick/settings.json')
  const text = `{"modelURI": "half of ${chat.id}`
  writeFileSync(existsSync(own) ? own : path.join(folder, 'settings.json'), text)
  return text
}

/** The person, or this version on another computer, already uses the names that the old things would get. */
export function takeNames({ memories, projects, skills }: OldPerson, { rootDir }: OldPlace): string[] {
  const taken = {
    [`Memory/${memories[0].name}.md`]: 'A newer memory',
    [`Skills/${skills[0].name}/SKILL.md`]: `---\nname: ${skills[0].name}\ndescription: newer\n---\n\nA newer skill\n`,
    [`Projects/${projects[0].name}/mine.txt`]: 'My own folder',
  }
  for (const [name, text] of Object.entries(taken)) write(path.join(rootDir, name), text)
  return Object.values(taken)
}

/** A launch ended in the middle of a conversion. */
export const leaveScratch = (chat: OldChat, place: OldPlace): void =>
  write(path.join(privateFolderOf(chat, place), '.~convert-1.tmp/source/chat.db'), 'half a copy')
