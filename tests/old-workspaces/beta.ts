/*
 * Writes a person's things to disk in the layout of one earlier version, so that an upgrade has
 * something to convert. makeBeta joins its paths onto the place's rootDir and leaves the file
 * formats to the helpers of writing.ts. It varies file names and places by index, so that one
 * workspace covers several variants. chatSettings is exported because picked.ts writes the same
 * record to another path.
 */
import path from 'node:path'
import type { OldPerson } from './person.ts'
import { withKeys, write, writeBetaSettings, writeChat, writeFiles, type OldPlace } from './writing.ts'

/**
 * A workspace of the first 2.0 betas in the app's own data. The app's folders are at its top, each chat's records are in a private folder
 * next to its work, and the settings have their own folder.
 */
export function makeBeta(person: OldPerson, place: OldPlace): void {
  const { apps, chats, drafts, memories, projects, seeded, settings, skills } = person
  const at = (...names: string[]) => path.join(place.rootDir, ...names)
  for (const [index, chat] of chats.entries()) {
    const folder = at('chats', chat.id)
    // A remainder of 0 is falsy, so chats 0, 3 and 6 get task.db, while 1, 2, 4 and 5 get chat.db.
    const store = path.join(folder, '.tesselwick', index % 3 ? 'chat.db' : 'task.db')
    // isInLog is true for chats 2, 7, 12 and so on. It therefore meets both store names: chat 2
    // has chat.db and chat 12 has task.db.
    writeChat(store, chat, { isInLog: index % 5 === 2, project: chat.project?.id, seeded, sentIn: 'attachments' })
    write(path.join(folder, '.tesselwick/settings.json'), chatSettings(chat))
    writeFiles(
      path.join(folder, 'attachments'),
      chat.messages.flatMap(({ sent }) => sent),
    )
    writeFiles(folder, [...chat.work, ...chat.output])
    write(path.join(folder, 'skills/tesselwick/pdf/SKILL.md'), 'The app’s own')
    if (index === 3) write(path.join(folder, 'notes/handoff.md'), 'Notes for the next window')
  }
  for (const { createdAt, emoji, id, instructions, name } of projects) {
    // The folder is called by the project's name, so this record is what ties it to the id that
    // chats and drafts refer to.
    write(at('projects', name, '.tesselwick/settings.json'), { id, createdAt, emoji })
    write(at('projects', name, 'instructions.md'), `${instructions}\n`)
  }
  for (const { name, text } of skills) write(at('skills', name, 'SKILL.md'), text)
  for (const { chat, name, text, updatedAt } of memories)
    write(at('memory', `${name}.md`), withKeys({ session: chat.session, created: updatedAt }, text))
  for (const { guide, name, slug, url } of apps) {
    write(at('apps', slug, 'app.json'), { name, baseUrl: url, type: 'mcp', auth: { kind: 'none' } })
    write(at('apps', slug, 'guide.md'), `${guide}\n`)
  }
  // Half of the drafts are in one list, with pasted files stored separately. The other half are in folders, like in the next beta.
  const [listed, inFolders] = [drafts.slice(0, 2), drafts.slice(2)]
  for (const { createdAt, id, pasted, project, words } of inFolders) {
    const attached = pasted.map(({ name }) => ({ kind: 'file', path: at('drafts', id, name) }))
    write(at('drafts', id, 'draft.md'), words)
    write(at('drafts', id, '.tesselwick/settings.json'), { createdAt, updatedAt: createdAt, topicId: project?.id, attached })
    writeFiles(at('drafts', id), pasted)
  }
  const kept = listed.map(({ createdAt, id, pasted, project, words }) => {
    // A numbered folder for each pasted file keeps equal names apart: pasted.png and list.txt of
    // one draft become item-0/pasted.png and item-1/list.txt. The paths in attached are built from
    // these same names, so they point at the files just written.
    const staged = pasted.map(({ bytes, name }, index) => ({ bytes, name: path.join(`item-${index}`, name) }))
    writeFiles(at('drafts', id), staged)
    const attached = staged.map(({ name }) => ({ kind: 'file', path: at('drafts', id, name) }))
    return { id, text: words, createdAt, updatedAt: createdAt, topicId: project?.id, attached }
  })
  write(at('.tesselwick/settings/drafts.json'), { drafts: kept })
  writeBetaSettings(settings, place)
  write(at('.tesselwick/settings/features.json'), {})
  write(at('.tesselwick/settings/session.enc'), person.sealedKeys)
  write(at('.tesselwick/app-session/Cookies'), 'Cookies')
  write(at('.tesselwick/workspace.json'), { name: 'Default', settingsVersion: 1, formatVersion: 1 })
  write(at('.tesselwick/.layout-version'), '7\n')
  write(at('.tesselwick/.legacy-projects-migrated'), '')
}

/**
 * grants is an empty list when the person gave no access. The denied folder is the same for every
 * chat and does not come from the person's data, so thingsOf expects nothing of it.
 */
export const chatSettings = ({ createdAt, granted, modelURI, session, updatedAt }: OldPerson['chats'][number]) => ({
  chatSessionId: session,
  modelURI,
  lastActivityAt: updatedAt,
  grants: granted === undefined ? [] : [{ path: granted, grantedAt: createdAt, source: 'card' }],
  appGrants: [],
  denials: [{ kind: 'folder', target: '/home/sam/Private', deniedAt: createdAt }],
  state: { scroll: 7, asks: {} },
})
