/** Runs in a page on a screen: goes where the person who shows it has gone. */
export const followScript = `<script>
addEventListener('message', ({ source, data }) => {
  if (source !== parent || data?.channel !== 'screen') return
  const tabs = [...document.querySelectorAll('[role="tab"], [data-tab]')]
  const keyOf = (tab, index) =>
    (tab.id || tab.dataset.tab || tab.getAttribute('aria-controls') || '').trim() || '#' + index
  const tab = tabs.find((one, index) => keyOf(one, index) === data.tab)
  if (tab && tab.getAttribute('aria-selected') !== 'true') tab.click()
  const { scrollHeight } = document.documentElement
  scrollTo({ top: data.position * Math.max(0, scrollHeight - innerHeight), behavior: 'smooth' })
})
</script>`
