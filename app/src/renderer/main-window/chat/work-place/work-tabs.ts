// The side pane's tabs for the conversation's work. Each tab is painted only while it is visible.
import { t } from '../../../words/lookup.ts';
import { sidePane, type SideTab } from '../../ground/layout/index.ts';

const tabs = {
  work: { title: () => t('work_this'), icon: 'panel' },
  changes: { title: () => t('work_changes'), icon: 'edit' },
  commands: { title: () => t('work_commands'), icon: 'bolt' },
  page: { title: () => t('work_page'), icon: 'display' },
} satisfies Record<string, Omit<SideTab, 'id'>>;

type WorkTab = keyof typeof tabs;

/** Opens a tab. If the tab exists, it comes to the front and keeps its content. */
export function showTab(id: WorkTab) {
  if (sidePane.bodyOf(id)) sidePane.show(id);
  else sidePane.open({ id, ...tabs[id] });
}

/** Paints the tab whenever it becomes visible. Returns a function that paints it again. */
export function paintTabBy(id: WorkTab, paint: (body: HTMLElement) => void): () => void {
  function repaint() {
    const body = sidePane.bodyOf(id);
    if (body && sidePane.shows(id)) paint(body);
  }
  sidePane.onChange(repaint);
  return repaint;
}
