import { useEffect, useState } from 'react'

const MINUTE_MS = 60_000

/** The current time for a whole list, updated every minute. Rows that use it for ages and day headings always agree. */
export function useNow(): Date {
  const [now, setNow] = useState(() => new Date())
  useEffect(() => {
    const timer = setInterval(() => setNow(new Date()), MINUTE_MS)
    return () => clearInterval(timer)
  }, [])
  return now
}
