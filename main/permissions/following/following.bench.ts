/*
 * Times a thousand renames with permissions following and without, once announced through moving
 * and once told afterwards through hasMoved. It works in a temporary home folder, with settings
 * that name nothing in Pictures, so what is measured is how fast a move is found to concern no
 * rule. Both measurements rename the same files, which get new names in each round.
 */
import { mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { measure } from '../../../tests/bench/measure.ts'
import { hasMoved, moving, type Move } from '../../base/files/moves.ts'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../base/workspace-config.ts'
import { permissionsFileIn } from '../settings.ts'
import { letPermissionsFollow } from './follow-moves.ts'

// What it costs that permissions follow a thousand files, after a year in which 2,000 chats were given something.

const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'following-')))
const at = (...names: string[]) => path.join(folder, ...names)
process.env['HOME'] = folder
const machineDir = at('.config/Tesselwick/machines/one')
for (const name of ['Pictures', 'Diary', 'Tesselwick']) mkdirSync(at(name))
mkdirSync(machineDir, { recursive: true })
setWorkspaceConfig({
  rootDir: at('Tesselwick'),
  userDataDir: at('.config/Tesselwick'),
  workspaceMachineDir: machineDir,
} as WorkspaceConfig)
const addedAt = '2026-01-01T00:00:00.000Z'
/**
 * Number 250 is given Work/client 50/plan 250.md, so twenty grants share a folder. None of these
 * files is made.
 */
const given = (number: number) => ({ path: at('Work', `client ${number % 100}`, `plan ${number}.md`), grantedAt: addedAt, source: 'card' })
writeFileSync(
  permissionsFileIn(machineDir),
  JSON.stringify({
    folders: [{ path: at('Diary'), level: 'never', addedAt }],
    chats: Object.fromEntries(
      Array.from({ length: 2000 }, (_, number) => [`chat-${number}`, { grants: [given(number)], appGrants: [], denials: [] }]),
    ),
  }),
)
const FILES = 1000
for (let number = 0; number < FILES; number++) writeFileSync(at('Pictures', `${number}`), '')

let round = 0
const nameIn = (number: number, of: number) => at('Pictures', of ? `${number} of ${of}` : `${number}`)
const moves = (by: Move['by']): Move[] => {
  // Round 1 renames "7" to "7 of 1", round 2 renames that to "7 of 2". A list has to be carried
  // out in full before the next is made, or its files aren't found.
  round++
  return Array.from({ length: FILES }, (_, number) => ({ from: nameIn(number, round - 1), to: nameIn(number, round), kind: 'moved', by }))
}
async function rename() {
  for (const move of moves('person')) await moving(move, async () => renameSync(move.from, move.to))
}
async function learn() {
  const made = moves('agent')
  for (const { from, to } of made) renameSync(from, to)
  // The renames are done by now, so the time returned is that of hasMoved alone.
  const began = performance.now()
  for (const move of made) await hasMoved(move)
  return performance.now() - began
}
const following = (work: () => Promise<number | void>) => async () => {
  const end = letPermissionsFollow()
  try {
    return await work()
  } finally {
    // Following has to end even after a failure, or the runs without it would be slowed as well.
    end()
  }
}

try {
  await measure({
    name: `renaming ${FILES} files with permissions that follow them, against the same without any`,
    ours: following(rename),
    floor: rename,
    atMost: 10,
  })
  await measure({
    name: `hearing that a command has renamed ${FILES} files, against the same without any permissions`,
    ours: following(learn),
    floor: learn,
    atMost: 10,
  })
} finally {
  rmSync(folder, { recursive: true, force: true })
}
