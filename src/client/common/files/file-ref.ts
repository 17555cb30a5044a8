/** A file as a surface shows it. The path is its identity: another path gets a fresh view. */
export type FileRef = {
  /** The name to show, usually the last part of the path. */
  filename: string
  hostPath: string
  /** The address that the window reads the file from. It may carry the file's modification time as `version`. */
  url: string
  mimeType?: string
}
