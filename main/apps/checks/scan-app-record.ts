/*
 * Searches an app's setup and guide for its stored key and for strings that look like secrets, and
 * sums the findings up as one pass or fail entry. Findings carry the name of the text they were
 * found in, setup before guide.
 */
import { findSecrets } from '@tesselwick/shared/secrets.ts'
import { stringify } from 'yaml'
import type { AppCheck } from './report.ts'

type SecretFinding = { file: 'setup' | 'guide'; detail: string }
type Scanned = { credential?: string | undefined; guide: string; setup: Readonly<Record<string, unknown>> }

/** What an app's setup and guide hold that only the key store may: every later chat reads them, on every computer of the workspace. */
export function scanAppRecord({ credential, guide, setup }: Scanned): SecretFinding[] {
  // A line width of 0 turns folding off. Otherwise a long value could be broken over several
  // lines, and the search for the whole credential would miss it.
  const texts = { setup: stringify(setup, { lineWidth: 0 }), guide }
  return (['setup', 'guide'] as const).flatMap((file) => {
    const text = texts[file]
    // Three strings with the same label give one finding.
    const labels = Array.from(new Set(findSecrets(text).map(({ label }) => label)))
    return [
      ...(credential && text.includes(credential)
        ? [
            "Contains the app's stored credential verbatim. Remove it -- credentials are injected at request time and must never be written into an app.",
          ]
        : []),
      ...labels.map((label) => `Contains a string that looks like a secret (${label}). An app's setup and guide must not contain secrets.`),
    ].map((detail) => ({ file, detail }))
  })
}

export function secretCheck(record: Scanned): AppCheck {
  const findings = scanAppRecord(record)
  return findings.length
    ? { name: 'secret-scan', status: 'fail', detail: findings.map(({ detail, file }) => `${file}: ${detail}`).join(' ') }
    : { name: 'secret-scan', status: 'pass', detail: "No secret-shaped strings in the app's setup or guide." }
}
