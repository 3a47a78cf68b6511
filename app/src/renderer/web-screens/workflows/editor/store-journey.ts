import { saveOver } from '../../../controls/save-over.ts';
import { isSame } from '../../../controls/working-copy.ts';
import { asText } from '../../../screens/host/index.ts';
import { chosenTemplate, type MessageTemplate } from '../../messages/templates.ts';
import type { Speech } from '../../runtime/index.ts';
import { saveJourney } from '../approving.ts';
import type { Translate } from '../words.ts';
import type { Data, JourneyGraph } from '../model/graph.ts';
import type { JourneyApi, JourneyWorkflow } from '../requests.ts';
import { pageOfParts, partsOf, sayPart, type JourneyParts } from './journey-parts.ts';
import { pageOf, type Page } from './open-journey.ts';
import type { JourneyDocument } from './use-open-journey.ts';

interface Storing {
  journey: JourneyWorkflow;
  doc: Pick<JourneyDocument, 'copy' | 'follow' | 'graph'>;
  tx: Translate;
  say: Speech['say'];
  /** Changes the settings before they are saved, for example to store the present steps there as a version. */
  settingsOf?(settings: Data, page: Page): Data;
}

/**
 * What `isAsShown` needs before a journey is approved or launched: what the owner sees, how to read the current
 * version, and how to show it. If somebody else has changed a step, that step is then selected.
 */
export function shownJourney(
  api: Pick<JourneyApi, 'current'>,
  { journey, doc, tx }: Pick<Storing, 'journey' | 'tx'> & { doc: JourneyDocument },
  onChanged: (now: JourneyWorkflow) => void,
) {
  const seen = partsOf(pageOf(journey, tx));
  let now = journey;
  return {
    seen,
    async read() {
      now = (await api.current(journey)) ?? journey;
      return partsOf(pageOf(now, tx));
    },
    show(parts: JourneyParts | undefined) {
      if (!parts) return;
      const there = pageOf(now, tx);
      doc.follow({
        page: pageOfParts(doc.copy.mergeRecord(parts), there, tx),
        there,
        settings: now.settings,
      });
      const changed = there.graph.nodes.find(({ id }) => !isSame(seen[`step ${id}`], parts[`step ${id}`]));
      if (changed) doc.select({ node: changed.id });
      onChanged(now);
    },
  };
}

/** The texts of the WhatsApp templates in a journey, which itself holds only their names. */
export const textsOfMessages = ({ nodes }: JourneyGraph, templates: MessageTemplate[]) =>
  nodes.map(({ data }) => {
    const [template_name, template_language] = [asText(data.template_name), asText(data.template_language)];
    return chosenTemplate(templates, { template_name, template_language })?.components;
  });

/** Saves the journey, keeping others' changes. Undefined if the owner chooses to go on editing. */
export async function storeJourney(
  api: Pick<JourneyApi, 'current' | 'save'>,
  { journey, doc, tx, say, settingsOf = (settings) => settings }: Storing,
): Promise<JourneyWorkflow | undefined> {
  let now = journey;
  const outcome = await saveOver<JourneyParts, JourneyWorkflow>(doc.copy, {
    async read() {
      now = (await api.current(journey)) ?? journey;
      return partsOf(pageOf(now, tx));
    },
    write(parts) {
      const there = pageOf(now, tx);
      const page = pageOfParts(parts, there, tx);
      const settings = settingsOf(now.settings, page);
      doc.follow({ page, there, settings: now.settings });
      return saveJourney(api, now, { ...page, settings });
    },
    nameOf(field) {
      if (field === 'name') return tx('field.name');
      const step = doc.graph.nodes.find(({ id }) => field.endsWith(` ${id}`));
      return step ? `${say('Step')}: ${step.label}` : say('Connection');
    },
    sayValue: (_, value) => sayPart(value),
  });
  return outcome?.saved;
}
