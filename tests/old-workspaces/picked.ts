import { existsSync } from 'node:fs'
import path from 'node:path'
import { chatSettings } from './beta.ts'
import type { OldPerson } from './person.ts'
import { withKeys, write, writeBetaSettings, writeChat, writeFiles, type OldPlace } from './writing.ts'

/**
 * A folder that the person chose with a later 2.0 beta. The app's folders are in its data folder. At the top, visible to the person, are
 * projects (then called topics), apps, drafts, and a folder for each chat with its transcript.
 */
export function makePicked(person: OldPerson, place: OldPlace): void {
  const { apps, chats, drafts, memories, projects, seeded, settings, skills } = person
  const at = (...names: string[]) => path.join(place.rootDir, ...names)
  const data = (...names: string[]) => at('.tesselwick', ...names)
  for (const [index, chat] of chats.entries()) {
    const records = data('chats', chat.id)
    // A build that was used for one day left some files under the previous name.
    const store = path.join(records, index % 4 === 3 ? '.tesselwick/task.db' : 'chat.db')
    writeChat(store, chat, { isInLog: index % 5 === 2, project: chat.project?.id, seeded, sentIn: 'attachments' })
    write(path.join(records, 'settings.json'), chatSettings(chat))
    const sent = chat.messages.flatMap((message) => message.sent)
    const shown = at('Chats', `${index} ${chat.title.replaceAll(/[/\\:?“”]/g, ' ').trim()}`)
    write(path.join(shown, 'CHAT.md'), withKeys({ chat: `tesselwick://chat/${chat.id}` }, `# ${chat.title}`))
    writeFiles(path.join(shown, 'attachments'), sent)
    writeFiles(shown, [...chat.work, ...chat.output])
  }
  for (const { createdAt, emoji, folder, id, instructions, name } of projects)
    write(at('Topics', name, 'TOPIC.md'), withKeys({ id, emoji, created: createdAt, folders: [folder] }, instructions))
  for (const { name, text } of skills) write(data('skills', name, 'SKILL.md'), text)
  for (const { chat, name, text, updatedAt } of memories)
    write(data('memory', `${name}.md`), withKeys({ chat: chat.id, updated: updatedAt }, text))
  for (const { guide, name, slug, url } of apps)
    write(at('Apps', name, 'APP.md'), withKeys({ id: slug, type: 'mcp', url, auth: { kind: 'none' } }, guide))
  for (const [index, { createdAt, id, pasted, project, words }] of drafts.entries()) {
    const folder = at('Drafts', `${createdAt.toISOString().slice(0, 10)}${index % 2 ? ' 2' : ''}`)
    const keys = { id, created: createdAt, updated: createdAt, ...(project && { project: project.id }) }
    write(path.join(folder, 'DRAFT.md'), withKeys(keys, words))
    writeFiles(folder, pasted)
  }
  writeBetaSettings(settings, place)
  write(data('settings/session.enc'), person.sealedKeys)
  if (!existsSync(data('workspace.json'))) write(data('workspace.json'), { name: 'Mine', settingsVersion: 1, formatVersion: 1 })
}
