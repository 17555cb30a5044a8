/** Browser extensions. They see ordinary tabs, not embedded guests, and are loaded anew at every start. */
export type Extensions = {
  load(folder: string): Promise<Extension>
  unload(id: string): Promise<void>
  list(): Extension[]
  /** What a click on the extension's button does. */
  openAction(id: string): Promise<void>
  /** Runs an expression in the extension's background worker and answers its value. */
  worker(id: string, expression: string): Promise<unknown>
}

export type Extension = { id: string; name: string; version: string; folder: string }
