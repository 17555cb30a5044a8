import type { FetchedProgram, FetchProgram } from '../../shell/fetched-programs.ts'
import { installOffice } from '../office/install.ts'
import { apartFromCalls } from '../python/run-uv.ts'
import { fetchUv } from '../python/uv/install-uv.ts'
import type { Progress } from './install-release.ts'

const INSTALLERS: Record<FetchedProgram, (progress: Progress) => Promise<void>> = {
  LibreOffice: installOffice,
  uv: fetchUv,
}

/** Installs a program for every chat. It doesn't end with the call that happened to need it first. */
export const fetchProgramHere: FetchProgram = (name, progress) => apartFromCalls(() => INSTALLERS[name](progress))
