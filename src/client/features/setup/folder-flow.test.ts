/*
 * Checks the pure parts of choosing a folder: the reducer behind the pages, the decision about
 * what a folder leads to, and the wording shown for it. Nothing is rendered, and the paths are
 * plain strings. The cases share two sample destinations and vary them by spreading.
 */
import { expect, test } from 'vitest'
import { contentsLine, folderName, refusalNote, refusalToast } from './destination/destination-words.ts'
import { destinationStep, folderFlowStep, initialFolderFlow, type Destination, type FolderFlowEvent } from './folder-flow.ts'

const free: Destination = { contents: 'new', path: '/home/ann/Documents/Tesselwick', verdict: { kind: 'movable' } }
const workspace: Destination = { contents: 'files', path: '/disk/Choir', verdict: { kind: 'workspace', name: 'Choir' } }

/**
 * Folds the events from left to right over a flow that isn't the first run, so each case begins on
 * the choose page.
 */
const after = (...events: FolderFlowEvent[]) => events.reduce(folderFlowStep, initialFolderFlow(false))

test('setup keeps the selection, and how a lost folder was left, until the person returns to it', () => {
  expect(initialFolderFlow(true).page).toEqual({ kind: 'welcome' })
  // Ending a move changes the page only while it is moving, so a late event can't pull the person
  // off the welcome page.
  expect(after({ type: 'moveEnded' })).toEqual(initialFolderFlow(false))
  expect(after({ type: 'backToWelcome' }, { type: 'moveEnded' }).page).toEqual({ kind: 'welcome' })
  expect(after({ type: 'moving', how: 'open' }, { type: 'moveEnded' }).page).toEqual({ kind: 'choose' })
  expect(after({ type: 'picked', destination: free, lost: true })).toMatchObject({ lostPast: 'found', picked: free })
  // A pick with lost set would record 'found', but the earlier 'new' stays because lostPast is
  // only filled while null. The pick also clears the 'unfinished' note.
  const startedOver = after({ type: 'startOver' }, { type: 'noted', note: 'unfinished' }, { type: 'picked', destination: free, lost: true })
  expect(startedOver).toMatchObject({ lostPast: 'new', note: null })
  expect(folderFlowStep(startedOver, { type: 'backToLost' })).toMatchObject({ lostPast: null, picked: null })
})

test('a folder is created, opened or refused depending on its content', () => {
  expect(destinationStep(free, true)).toEqual({ type: 'move', create: true })
  expect(destinationStep({ ...free, contents: 'empty' }, true)).toEqual({ type: 'move', create: false })
  expect([true, false].map((opens) => destinationStep(workspace, opens).type)).toEqual(['open', 'other-workspace'])
  expect(destinationStep({ ...free, verdict: { kind: 'refused', reason: 'taken' } }, true)).toEqual({ type: 'refused', reason: 'taken' })
})

test('a folder is named as the person knows it', () => {
  expect([0, 1, 2].map((chats) => contentsLine(workspace, chats))).toEqual([
    'Tesselwick folder',
    'Tesselwick folder with 1 chat',
    'Tesselwick folder with 2 chats',
  ])
  expect([contentsLine(free), contentsLine({ ...free, contents: 'files' })]).toEqual([undefined, 'Already contains some files'])
  const current = { path: '/work/Tesselwick', reason: 'current' } as const
  // The parent of /work/Tesselwick is /work, so the text names “work”. Without the current path,
  // the fixed sentence is used.
  expect(refusalToast({ ...current, current: '/work/Tesselwick' }).description).toBe('It’s in “work”.')
  expect(refusalToast(current).description).toBe('You’re already using this folder.')
  const refused = (reason: 'newer' | 'missing') => refusalNote({ ...free, verdict: { kind: 'refused', reason } })?.line
  expect([refused('newer'), refused('missing')]).toEqual(['A newer Tesselwick has used it. Update this one first.', undefined])
  const volumes = [{ kind: 'drive', name: 'Backup disk', path: '/media/backup' }]
  // Only the path of the volume itself goes unquoted. A folder on it gets quotation marks.
  expect(['/media/backup', '/media/backup/Choir'].map((path) => folderName(path, { volumes }))).toEqual(['Backup disk', '“Choir”'])
})
