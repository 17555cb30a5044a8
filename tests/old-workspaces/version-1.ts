/*
 * Builds a folder tree for tests, with one folder for each chat and each project under the same
 * top folder and four files of settings, keys and drafts in the user's data folder. The position
 * of a chat in the list decides which variant of names and files it gets, so one person with
 * enough chats covers the combinations.
 */
import path from 'node:path'
import { LEGACY_PREFERENCES, PROJECTS_DIR_NAME } from '../../main/upgrades/old-names.ts'
import type { OldPerson } from './person.ts'
import { write, writeChat, writeFiles, type OldPlace } from './writing.ts'

/** A workspace of version 1 in the app's own data. Tasks and projects are next to each other, and all settings are at the top. */
export function makeVersion1(
  { chats, drafts, projects, sealedKeys, seeded, settings }: OldPerson,
  { rootDir, userDataDir }: OldPlace,
): void {
  const top = path.join(rootDir, PROJECTS_DIR_NAME)
  for (const [index, chat] of chats.entries()) {
    const task = path.join(top, chat.id)
    const own = path.join(task, '.tesselwick')
    const sentIn = index % 2 ? 'uploads' : 'files'
    // Chat 2, for example, gets `files`, `sessions.db` and rows that are only in the log. Chat 3
    // gets `uploads` and `task.db`. `sentIn` must be the folder that `writeFiles` fills below,
    // because the rows refer to it.
    writeChat(path.join(own, index % 3 ? 'sessions.db' : 'task.db'), chat, { isInLog: index % 5 === 2, seeded, sentIn })
    // `JSON.stringify` leaves out `projectId` for a chat without a project.
    write(path.join(own, 'settings.json'), {
      id: `task-${index}`,
      createdAt: chat.createdAt,
      lastActivityAt: chat.updatedAt,
      modelURI: chat.modelURI,
      projectId: chat.project?.legacyId,
      folders: chat.granted === undefined ? {} : { first: { path: chat.granted, createdAt: chat.createdAt.getTime() } },
    })
    if (index % 3 === 1) write(path.join(own, 'task-state.json'), { scroll: index })
    writeFiles(
      path.join(task, sentIn),
      chat.messages.flatMap(({ sent }) => sent),
    )
    writeFiles(path.join(task, 'work'), chat.work)
    writeFiles(path.join(task, 'output'), chat.output)
  }
  for (const { createdAt, emoji, folder, instructions, legacyId, name } of projects) {
    const place = path.join(top, `${emoji} ${name}`)
    write(path.join(place, '.tesselwick/settings.json'), { id: legacyId, createdAt, folders: { first: { path: folder } } })
    write(path.join(place, 'INSTRUCTIONS.md'), `${instructions}\n`)
  }
  write(path.join(userDataDir, LEGACY_PREFERENCES), settings)
  write(path.join(userDataDir, 'features.json'), {})
  write(path.join(userDataDir, 'session.enc'), sealedKeys)
  write(path.join(userDataDir, 'drafts.json'), {
    drafts: drafts.map(({ createdAt, id, words }) => ({ id, text: words, createdAt, updatedAt: createdAt, attached: [] })),
  })
}
