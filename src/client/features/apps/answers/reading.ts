import { useEffect } from 'react'

/** The record that is open on an app's page, and the tool that reads it. `args` is JSON text. */
export type Reading = { title: string; tool: string; args: string }
export type OnReading = (reading?: Reading) => void

/** Reports the open record while the caller is mounted. */
export function useReportReading(onReading: OnReading | undefined, reading: Reading | null | undefined): void {
  const told = JSON.stringify(reading ?? null)
  useEffect(() => {
    const now = JSON.parse(told) as Reading | null
    if (!onReading || !now) return undefined
    onReading(now)
    return () => onReading()
  }, [onReading, told])
}
