// On paper nothing can be unfolded.
{
  let folded = []
  addEventListener('beforeprint', () => {
    folded = Array.from(document.querySelectorAll('details:not([open])'))
    for (const each of folded) each.open = true
  })
  addEventListener('afterprint', () => {
    for (const each of folded) each.open = false
  })
}
