import { CsvEditor } from './csv-editor.tsx'
import { CsvReader } from './csv-reader.tsx'

type CsvViewerProps = { editable?: boolean; filename: string; hostPath?: string; url: string }

/** A table file, editable in its own place and read-only elsewhere. */
export const CsvViewer = ({ editable = false, filename, hostPath, url }: CsvViewerProps) =>
  editable && hostPath ? (
    <CsvEditor filename={filename} hostPath={hostPath} url={url} />
  ) : (
    <CsvReader isGlance filename={filename} url={url} />
  )
