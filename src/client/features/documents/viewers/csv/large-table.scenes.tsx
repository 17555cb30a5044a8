import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { CsvReader } from './csv-reader.tsx'

const client = new QueryClient()
const blocks: { at: number; duration: number }[] = []
new PerformanceObserver((list) => {
  for (const { duration, startTime } of list.getEntries()) blocks.push({ at: startTime, duration })
}).observe({ type: 'longtask' })

/** Names in random order, a number that is sometimes blank, and a text. */
const line = (row: number) => `name ${(row * 7919) % 100_003},${row % 10 ? (row * 31) % 1009 : ''},"some, words ${row}",${'x'.repeat(60)}\n`

/** `open` shows a table with this many rows. `blocks` returns how long the window was blocked since then, in milliseconds. */
const tables = { open: (_rows: number) => {}, blocks: () => blocks.map(({ duration }) => duration) }
declare global {
  interface Window {
    tables: typeof tables
  }
}
Object.assign(window, { tables })

function openLarge(rows: number, show: () => void) {
  const file = new Blob(['Name,Number,Words,More\n', ...Array.from({ length: rows }, (_, row) => line(row))])
  globalThis.fetch = async () => new Response(file, { headers: { 'content-length': String(file.size) } })
  // Don't count what happened before, or the creation of the file.
  setTimeout(() => {
    blocks.length = 0
    show()
  }, 500)
}

export function Tables() {
  const [isOpen, setOpen] = useState(false)
  Object.assign(tables, { open: (rows: number) => openLarge(rows, () => flushSync(() => setOpen(true))) })
  return (
    <QueryClientProvider client={client}>
      <div className="relative h-150">
        {isOpen && <CsvReader filename="large.csv" isGlance={false} url="https://tables.test/large.csv" />}
      </div>
    </QueryClientProvider>
  )
}
