// The owner's arrangement of the sidebar, kept for each business.
import { normalLayout } from '../app/src/renderer/main-window/agents/arrangement/layout-record.ts';
import type { Businesses } from './businesses.ts';
import { largeBusiness } from './large-business.ts';
import { perBusiness } from './panels/collection.ts';
import type { Routes } from './routes.ts';

export function arrangementRoutes(businesses: Businesses): Routes {
  const savedOf = perBusiness(businesses, ({ id }) => ({
    layout: normalLayout(id === largeBusiness.id ? largeBusiness.layout : {}),
  }));
  return {
    'GET /api/agents/sidebar-layout': (call) => ({ body: savedOf(call) }),
    'PUT /api/agents/sidebar-layout': (call) => {
      savedOf(call).layout = normalLayout(call.body.layout);
      return { body: savedOf(call) };
    },
  };
}
