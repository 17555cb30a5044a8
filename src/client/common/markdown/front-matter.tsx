import { parse, stringify } from 'yaml'
import { useMemo } from 'react'

/** The front matter of a text as keys and values, collapsed at first. */
export function FrontMatter({ text }: { text: string }) {
  const entries = useMemo(() => entriesOf(text), [text])
  return (
    <details className="markdown-front-matter">
      <summary>Properties</summary>
      {entries ? (
        <dl>
          {entries.map(([key, value]) => (
            <div key={key}>
              <dt>{key}</dt>
              <dd>{valueText(value)}</dd>
            </div>
          ))}
        </dl>
      ) : (
        <pre>{text}</pre>
      )}
    </details>
  )
}

function entriesOf(text: string): [string, unknown][] | undefined {
  try {
    const data: unknown = parse(text, { logLevel: 'error', uniqueKeys: false })
    return data && typeof data === 'object' && !Array.isArray(data) ? Object.entries(data) : undefined
  } catch {
    // Some front matter isn't valid data. It is then shown as written.
    return undefined
  }
}

function valueText(value: unknown): string {
  if (value === null || value === undefined) return '–'
  if (Array.isArray(value) && value.every((item) => typeof item !== 'object' || item === null)) return value.map(valueText).join(', ')
  return typeof value === 'object' ? stringify(value).trim() : String(value as string | number | boolean)
}
