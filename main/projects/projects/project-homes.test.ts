import { cpSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { call } from '@orpc/server'
import { newDeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import { expect, test, vi } from 'vitest'
import type { ProcedureContext } from '../../base/procedures.ts'
import * as mounts from '../../base/disks/mounts.ts'
import { getWorkspaceConfig, setWorkspaceConfig } from '../../base/workspace-config.ts'
import { followProjectHome, settleProjectHomes } from '../../permissions/grants/project-homes.ts'
import { permissionsFileIn, resetPermissionSettings } from '../../permissions/settings.ts'
import { createChatDisk } from '../../shell/file-system/chat-disk.fixture.ts'
import { projectProcedures } from '../procedures.ts'
import { updateProjectNow } from './change-projects.ts'
import { listProjects, readProjectsNow } from './read-projects.ts'

const context = {} as ProcedureContext
const procedures = projectProcedures({ moveProjectDrafts() {} })

/** A workspace with two projects, of which one may use a folder. */
async function openProjects() {
  const disk = createChatDisk()
  setWorkspaceConfig({ ...getWorkspaceConfig(), deviceId: newDeviceId() })
  const at = (...names: string[]) => path.join(getWorkspaceConfig().rootDir, 'Projects', ...names)
  const settle = () => settleProjectHomes(() => readProjectsNow(getWorkspaceConfig().rootDir))
  for (const name of ['Taxes', 'Choir']) await call(procedures.create, { name }, { context })
  const add = async (id: string, name: string) => {
    mkdirSync(disk.at(name), { recursive: true })
    await call(procedures.setFolder, { id, isIn: true, path: disk.at(name) }, { context })
  }
  const folders = async () =>
    Object.fromEntries((await listProjects()).map(({ folders = [], name }) => [name, folders.map((folder) => path.basename(folder.path))]))
  return { add, at, disk, folders, settle }
}
const ID = '.tesselwick-project'

test.each(['before this version', 'since'])('a project’s folders, opened %s, stay closed to another folder with its id', async (when) => {
  const { add, at, folders, settle } = await openProjects()
  if (when === 'since') await settle()
  await add('taxes', 'Returns')
  await settle()
  renameSync(at('Taxes'), at('Papers'))
  expect(await folders()).toEqual({ Papers: ['Returns'], Choir: [] })
  writeFileSync(at('Choir', ID), readFileSync(at('Papers', ID)))
  rmSync(at('Papers', ID))
  expect((await listProjects()).find(({ name }) => name === 'Choir')?.id).toBe('taxes')
  expect((await folders())['Choir']).toEqual([])
  await settle()
  expect((await folders())['Choir']).toEqual([])
  // The person opens something to this one, and that brings nothing else.
  await Promise.all([add('taxes', 'Songs'), add('taxes', 'Notes')])
  expect((await folders())['Choir']?.toSorted()).toEqual(['Notes', 'Songs'])
})

test('the projects of a workspace that was moved to another disk keep their folders', async () => {
  const { add, folders, settle } = await openProjects()
  await settle()
  await add('taxes', 'Returns')
  const { rootDir } = getWorkspaceConfig()
  cpSync(rootDir, `${rootDir} 2`, { recursive: true })
  setWorkspaceConfig({ ...getWorkspaceConfig(), rootDir: `${rootDir} 2` })
  expect(await folders()).toEqual({ Taxes: [], Choir: [] })
  await settle()
  expect(await folders()).toEqual({ Taxes: ['Returns'], Choir: [] })
})

test('on a disk that keeps no file numbers, a project’s folder is known by its path, also after the app has renamed it', async () => {
  vi.spyOn(mounts, 'keepsFileNumbers').mockReturnValue(false)
  const { add, at, disk, folders, settle } = await openProjects()
  await settle()
  await add('taxes', 'Returns')
  updateProjectNow('taxes', { name: 'Papers' })
  await followProjectHome({ from: at('Taxes'), to: at('Papers') })
  expect(await folders()).toEqual({ Papers: ['Returns'], Choir: [] })
  renameSync(at('Papers'), at('Other'))
  expect(await folders()).toEqual({ Other: [], Choir: [] })
  expect(readFileSync(permissionsFileIn(disk.machineDir), 'utf8')).toContain('Returns')
})

test('after damaged permissions were reset, what is opened to a project stays closed to another folder with its id', async () => {
  const { add, at, disk, folders, settle } = await openProjects()
  await settle()
  writeFileSync(permissionsFileIn(disk.machineDir), '{')
  await resetPermissionSettings()
  await add('taxes', 'Returns')
  renameSync(at('Taxes', ID), at('Choir', ID))
  expect((await folders())['Choir']).toEqual([])
  await settle()
  expect((await folders())['Choir']).toEqual([])
})
