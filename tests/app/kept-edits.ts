import type { Page } from 'playwright-core'

/** Returns what editors have stored in the browser of a file's unsaved edits, in case the app ends too soon. */
export const keptEdits = async (window: Page, file: string): Promise<string> =>
  window.evaluate(async (path) => {
    const answerTo = async <Answer>(request: IDBRequest<Answer>) =>
      new Promise<Answer>((resolve, reject) => {
        request.addEventListener('success', () => resolve(request.result))
        request.addEventListener('error', () => reject(request.error ?? new Error('Not read')))
      })
    // The app has to make the database itself.
    if (!(await indexedDB.databases()).some(({ name }) => name === 'unsaved-edits')) return ''
    const store = await answerTo(indexedDB.open('unsaved-edits'))
    const all = await answerTo<{ edits: unknown; hostPath: string }[]>(store.transaction('edits').objectStore('edits').getAll())
    store.close()
    return JSON.stringify(all.flatMap(({ edits, hostPath }) => (hostPath.endsWith(path) ? [edits] : [])))
  }, file)
