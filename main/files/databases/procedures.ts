/*
 * Answers calls about databases in two steps: `reached` turns the asked path into a file that may
 * be read, and `databases` then reads that file. Both steps run inside the same `try`, so a
 * refused path and a failed read both go through `errorOf`, which picks the error that the caller
 * gets.
 */
import { messageOf } from '@tesselwick/shared/message-of.ts'
import { codeOf } from '@tesselwick/workspace/lib/files/own-file.ts'
import { z } from 'zod'
import { procedure } from '../../base/procedures.ts'
import type { FileActionServices } from '../actions/services.ts'
import { folderServices } from '../folders/services.ts'
import { reach, TextFileError } from '../text/text-files.ts'
import { createDatabases, type Databases } from './databases.ts'

const reading = procedure.errors({
  FORBIDDEN: { message: 'Tesselwick saves its own data there.' },
  TOO_SLOW: { message: 'This took too long to read.' },
})
type Errors = Parameters<Parameters<typeof reading.handler>[0]>[0]['errors']

/** Reads the person's databases, under `files.databases`. Never writes to them, and keeps none open between calls. */
export function createDatabaseProcedures(
  { disk, viewRule }: Pick<FileActionServices, 'disk' | 'viewRule'>,
  databases: Databases = createDatabases(),
) {
  const reached = (at: string) => reach(at, folderServices({ disk, viewRule }))
  return {
    /** The tables, followed by the views. */
    tables: reading.input(z.object({ path: z.string() })).handler(async ({ errors, input, signal }) => {
      try {
        // Without this `await`, a rejected read would leave the `try` before it settles and skip
        // `errorOf`.
        return await databases.tables(await reached(input.path), signal)
      } catch (error) {
        throw errorOf(error, errors)
      }
    }),
    /** The columns of a table or view, its first rows, and whether there are more. */
    rows: reading.input(z.object({ path: z.string(), table: z.string() })).handler(async function* ({ errors, input, signal }) {
      try {
        // Parts pass through as they arrive, so an error can follow rows already sent. A caller
        // that stops early also ends the inner generator, which aborts the read.
        yield* databases.rows({ file: await reached(input.path), table: input.table }, signal)
      } catch (error) {
        throw errorOf(error, errors)
      }
    }),
  }
}

/**
 * Returns the error for the caller to throw. ENOENT, for example, becomes NOT_FOUND with the
 * original message, while FORBIDDEN and TOO_SLOW keep their declared texts.
 */
function errorOf(error: unknown, errors: Errors): unknown {
  if (error instanceof TextFileError) return errors.FORBIDDEN({ cause: error })
  const code = codeOf(error)
  if (code === 'ETIMEDOUT') return errors.TOO_SLOW({ cause: error })
  const message = messageOf(error)
  return errors[code === 'ENOENT' ? 'NOT_FOUND' : 'FILE_SYSTEM_ERROR']({ message, cause: error })
}
