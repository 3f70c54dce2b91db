/*
 * Puts the admin section together: a bar of sections, the list for the chosen one, and a person's
 * log or page rules on top of it. Which of these is open is read from the admin store, so the
 * lists open a person by changing the store. The screen also starts the first read of the activity
 * summary.
 */
import { useEffect } from 'react'
import { useStore } from 'zustand'
import { isMissing } from '../../chat-core/admin/adminStore.ts'
import { adminSections } from '../../chat-core/admin/texts.ts'
import { EmptyText, ListScreen, OptionChips } from '../kit/index.ts'
import { useRecovery, useReload } from '../shell/reload.ts'
import { SectionTitleBar } from '../shell/TopBar.tsx'
import { useAdmin, useStores } from '../stores.tsx'
import { ActivityLists } from './ActivityLists.tsx'
import styles from './admin.module.css'
import { PageAccessEditor } from './PageAccessEditor.tsx'
import { PageAccessUserList } from './PageAccessUserList.tsx'
import { UserActivityView } from './UserActivityView.tsx'

/** For the administrators of the platform: who is on it, and who may open which page. */
export function SuperAdminScreen() {
  const { admin, capabilities } = useStores()
  // Only a definite false shows the refusal. While the answer is unknown the lists are drawn, but
  // the effect below asks for nothing yet.
  const isAdmin = useStore(capabilities, state => state.admin)
  const section = useAdmin(state => state.section)
  const user = useAdmin(state => state.activeUser)
  // Outside the access section the editor is hidden without clearing the store's choice.
  const accessUser = useAdmin(state => (state.section === 'access' ? state.accessUser : null))
  // The error is part of the condition so that a failed read isn't repeated endlessly; after one,
  // it takes a retry or a reload.
  const mustAsk = useAdmin(state => state.section !== 'access' && !state.summary && !state.loading && !state.error)
  useReload(() => admin.getState().reload())
  useRecovery(() => isMissing(admin.getState()), () => admin.getState().reload())
  useEffect(() => {
    if (isAdmin && mustAsk) void admin.getState().refresh()
  }, [admin, isAdmin, mustAsk])

  // The keys give each section and person a fresh component, so a sheet left open for one person
  // doesn't reappear for the next.
  return (
    <ListScreen
      className={styles.list}
      isCovered={user !== null || accessUser !== null}
      list={
        <>
          <SectionTitleBar title="Superadmin" />
          {isAdmin === false ? <EmptyText text="Denne delen er bare for super admin." /> : (
            <>
              <div className={styles.header}>
                <OptionChips options={adminSections} value={section} onChange={admin.getState().setSection} />
              </div>
              {section === 'access' ? <PageAccessUserList /> : <ActivityLists key={section} section={section} />}
            </>
          )}
        </>
      }
    >
      {user !== null && <UserActivityView key={user} email={user} />}
      {accessUser !== null && <PageAccessEditor key={accessUser} email={accessUser} />}
    </ListScreen>
  )
}
