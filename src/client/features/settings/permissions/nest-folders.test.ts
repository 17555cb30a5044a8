/*
 * Checks how `nestFolders` sorts folders when places lie inside one another, have several paths,
 * or have names that merely start like a folder's.
 */
import { expect, test } from 'vitest'
import { nestFolders } from './nest-folders.ts'

const HOME = '/Users/sam'
/**
 * `icloud` lies inside `appFiles`, so a folder in it matches both, and the longer path has to win.
 */
const PLACES = [
  { id: 'documents', paths: [`${HOME}/Documents`] },
  { id: 'icloud', paths: [`${HOME}/Library/Mobile Documents/com~apple~CloudDocs`] },
  { id: 'appFiles', paths: [`${HOME}/Library`] },
  { id: 'passwords', paths: [`${HOME}/.ssh`, `${HOME}/.gnupg`] },
  { id: 'drives', paths: ['/Volumes'] },
]

test('a folder is listed below the innermost place that contains it', () => {
  const folders = [
    `${HOME}/Projects`,
    `${HOME}/Library/Mobile Documents/com~apple~CloudDocs/Tour`,
    `${HOME}/Documents/Tour`,
    `${HOME}/Documents 2`,
    `${HOME}/Library/Fonts`,
    `${HOME}/.gnupg`,
    `${HOME}/Documents/Archive`,
    HOME,
  ].map((path) => ({ path }))
  // `Documents 2` isn't inside `Documents`, `.gnupg` is itself the path of a place, and the home
  // folder contains places without being in one.
  const { elsewhere, under } = nestFolders(PLACES, folders)
  const names = (list: readonly { path: string }[]) => list.map(({ path }) => path.replace(`${HOME}/`, ''))
  expect(Object.fromEntries(Array.from(under, ([id, list]) => [id, names(list)]))).toEqual({
    documents: ['Documents/Tour', 'Documents/Archive'],
    icloud: ['Library/Mobile Documents/com~apple~CloudDocs/Tour'],
    appFiles: ['Library/Fonts'],
    passwords: ['.gnupg'],
  })
  expect(names(elsewhere)).toEqual(['Projects', 'Documents 2', HOME])
})
