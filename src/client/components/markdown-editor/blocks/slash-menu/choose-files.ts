/** Asks for files of a kind, such as "image/*"; "" stands for all. Nothing is chosen when the person thinks better of it. */
export function chooseFiles(accept: string): Promise<File[]> {
  const picker = Object.assign(document.createElement('input'), { accept, multiple: true, type: 'file' })
  return new Promise((resolve) => {
    picker.addEventListener('change', () => resolve(Array.from(picker.files ?? [])))
    picker.addEventListener('cancel', () => resolve([]))
    picker.click()
  })
}
