/*
 * Checks which access levels come out when a chat's grants and folder rules meet the rules the
 * system adds. A test writes files on a temporary disk, sets the chat and sometimes the workspace
 * configuration, then builds a layout and asks `reachOf` about single paths. The layout takes in
 * the settings as they are when it is built, so they have to be in place first.
 */
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { folderAsk } from '../../permissions/rules/folder-refusals.ts'
import { reachOf } from '../../permissions/rules/reach.ts'
import { chat, createChatDisk, grant, rule } from '../file-system/chat-disk.fixture.ts'

test('no agent can change the files that the app runs from, except in a clone that was granted as exactly that folder', async () => {
  const disk = createChatDisk()
  const image = disk.write(disk.at('Apps/Tesselwick.AppImage'), '')
  const [copy, clone] = ['Apps/copy', 'Apps/clone'].map((name) => disk.at(name))
  // The `.git` folder is what makes `clone` count as a clone; `copy` has none, so even a grant of
  // exactly that folder leaves it closed to writing.
  for (const place of [copy, path.join(clone, '.git')]) mkdirSync(place, { recursive: true })
  const node = disk.write(path.join(clone, 'node_modules/node'), '')
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { appPlaces: [image, copy, clone, node] }))
  const places = [image, `${copy}/main.js`, `${clone}/src/a.ts`, node, disk.at('Apps/other')]
  const levels = async (...given: string[]) => {
    disk.set(chat({ grants: given.map((folder) => grant(folder)) }))
    const { rules } = await disk.layout()
    return places.map((place) => reachOf(rules, place, 'write').level)
  }
  expect(await levels(disk.at('Apps'))).toEqual(['never', 'never', 'ask', 'never', 'allow'])
  expect(await levels(copy, `${clone}/src`, image)).toEqual(['never', 'never', 'ask', 'never', 'ask'])
  // Still under the second set of grants: `clone/src` was granted, yet the request has to name the
  // whole clone.
  const { rules } = await disk.layout()
  const asked = folderAsk({ hostPath: places[2] ?? '', rules, shown: (place) => place })
  expect(asked).toEqual({ allowed: false, folder: clone })
  // Granting the clone itself also lifts the rule for `node` inside it.
  expect(await levels(clone)).toEqual(['never', 'never', 'allow', 'allow', 'ask'])
})

test('protecting a repository’s settings does not open anything that the person closed', async () => {
  const disk = createChatDisk()
  for (const name of ['open', 'closed']) disk.write(disk.at('code', name, '.git/HEAD'), 'ref: refs/heads/main')
  disk.set({ ...chat({ grants: [grant(disk.at('code'))] }), folders: [rule(disk.at('code/closed'), 'never')] })
  const { rules } = await disk.layout()
  const levels = ['open', 'closed'].map((name) =>
    (['read', 'write'] as const).map((op) => reachOf(rules, disk.at('code', name, '.git/HEAD'), op).level),
  )
  // Rows are repositories, columns read and write. A read-only rule for the closed `HEAD` must not
  // make it readable.
  expect(levels).toEqual([
    ['allow', 'never'],
    ['never', 'never'],
  ])
})

test('no agent can leave anything among the records of another workspace, which lies in a folder that it may change', async () => {
  const disk = createChatDisk()
  // The second grant points straight into the other workspace's records, and has to be dropped.
  disk.set(chat({ grants: [disk.at('Documents'), disk.at('Documents/Band/.tesselwick/drafts')].map((folder) => grant(folder)) }))
  setWorkspaceConfig(Object.assign({}, getWorkspaceConfig(), { otherWorkspaces: [disk.at('Documents/Band')] }))
  const { rules } = await disk.layout()
  const levels = ['Band/.tesselwick/drafts/Hi/DRAFT.md', 'Band/Projects/songs.md'].map(
    (name) => reachOf(rules, disk.at('Documents', name), 'write').level,
  )
  expect(levels).toEqual(['never', 'allow'])
})
