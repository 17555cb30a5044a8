// What `.ci/run` calls as root, so that the tests can then run under an account that may not install programs.
import { ensurePrograms } from '../programs.ts'

if (!ensurePrograms({ forTests: true })) process.exitCode = 1
