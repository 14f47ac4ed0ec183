package com.korvane.skyloom.kyx.typeTree.impl;

import static com.korvane.skyloom.kyx.typeTree.impl.SchemaType.UNBOUNDED;

import com.korvane.skyloom.kyx.typeTree.impl.SchemaType.Content;
import com.korvane.skyloom.kyx.typeTree.impl.SchemaType.Kind;
import com.korvane.skyloom.kyx.typeTree.impl.SchemaType.Part;
import java.util.ArrayList;
import java.util.HashMap;
import java.util.IdentityHashMap;
import java.util.List;
import java.util.Locale;
import java.util.Map;
import org.apache.xerces.impl.dv.InvalidDatatypeValueException;
import org.apache.xerces.impl.dv.ValidatedInfo;
import org.apache.xerces.impl.dv.XSSimpleType;
import org.apache.xerces.impl.validation.ValidationState;
import org.apache.xerces.xs.StringList;
import org.apache.xerces.xs.XSAttributeDeclaration;
import org.apache.xerces.xs.XSAttributeUse;
import org.apache.xerces.xs.XSComplexTypeDefinition;
import org.apache.xerces.xs.XSConstants;
import org.apache.xerces.xs.XSElementDeclaration;
import org.apache.xerces.xs.XSModel;
import org.apache.xerces.xs.XSModelGroup;
import org.apache.xerces.xs.XSNamedMap;
import org.apache.xerces.xs.XSObject;
import org.apache.xerces.xs.XSObjectList;
import org.apache.xerces.xs.XSParticle;
import org.apache.xerces.xs.XSSimpleTypeDefinition;
import org.apache.xerces.xs.XSTerm;
import org.apache.xerces.xs.XSTypeDefinition;
import org.apache.xerces.xs.XSWildcard;

/**
 * What a schema's components are as types.
 *
 * <p>Global elements lie below the root, local ones below the element or the complex type that holds them, and so do
 * attributes. A complex type with a name is one type for all its elements, which makes recursion finite. Choices, groups
 * of any order, and sequences that repeat or stand in one of these are types of their own; what other sequences hold are
 * the element's own parts.
 */
final class SchemaModel {
    private static final int MAX_TYPES = 60_000, MAX_PARTS = 65_280;
    private static final String SCHEMA = "http://www.w3.org/2001/XMLSchema", INSTANCE = SCHEMA + "-instance";

    private final XSModel model;
    private final SchemaType root = SchemaType.root();
    private final Map<XSElementDeclaration, SchemaType> elements = new IdentityHashMap<>();
    private final Map<XSTypeDefinition, SchemaType> complexTypes = new IdentityHashMap<>();
    private final Map<XSTypeDefinition, SchemaType> choicesOfTypes = new IdentityHashMap<>();
    private final Map<XSComplexTypeDefinition, List<XSComplexTypeDefinition>> typesInPlace = new IdentityHashMap<>();
    private final Map<XSElementDeclaration, SchemaType> substitutes = new IdentityHashMap<>();
    /** Layers with what the types that are derived from one have of it: only in a large tree. */
    private final Map<XSTypeDefinition, SchemaType> inheritedElements = new IdentityHashMap<>();
    private final Map<XSTypeDefinition, SchemaType> inheritedAttributes = new IdentityHashMap<>();
    private final boolean isLarge;
    private int count = 1, countOfParts = 0;

    private SchemaModel(XSModel model, boolean isLarge) {
        this.model = model;
        this.isLarge = isLarge;
    }

    /** The root of the tree. Types have what they inherit as their own, unless these are too many parts. */
    static SchemaType read(XSModel model) throws SchemaException {
        try {
            return read(new SchemaModel(model, false));
        } catch (SchemaException.TooLarge e) {
            return read(new SchemaModel(model, true));
        }
    }

    private static SchemaType read(SchemaModel reader) throws SchemaException {
        XSModel model = reader.model;
        XSNamedMap globals = model.getComponents(XSConstants.ELEMENT_DECLARATION);
        List<XSElementDeclaration> elements = new ArrayList<>();
        for (int i = 0; i < globals.getLength(); i++) elements.add((XSElementDeclaration) globals.item(i));
        elements.removeIf(XSElementDeclaration::getAbstract);
        if (elements.isEmpty()) throw new SchemaException("The schema has no element for a document");
        // All are there before one is read, so that no type takes their names.
        for (XSElementDeclaration element : elements) reader.declare(reader.root, element);
        for (XSElementDeclaration element : elements) {
            SchemaType type = reader.elements.get(element);
            reader.read(type, element);
            reader.addPart(reader.root, type, 0, 1);
            reader.document(type);
        }
        return reader.root;
    }

    private SchemaType add(SchemaType parent, String name, String ending, Kind kind, Content content)
            throws SchemaException {
        if (++count > MAX_TYPES) throw new SchemaException.TooLarge("more than " + MAX_TYPES + " types");
        return parent.add(name, ending, kind, content);
    }

    private void addPart(SchemaType group, SchemaType type, int minimum, int maximum) throws SchemaException {
        addPart(group, group.parts.size(), type, minimum, maximum);
    }

    private void addPart(SchemaType group, int place, SchemaType type, int minimum, int maximum)
            throws SchemaException {
        if (++countOfParts > MAX_PARTS)
            throw new SchemaException.TooLarge("types with more than " + MAX_PARTS + " parts");
        group.addPart(place, new Part(type, minimum, maximum));
    }

    private void document(SchemaType element) throws SchemaException {
        SchemaType document = add(root, "Document_" + element.name, "", Kind.DOCUMENT, Content.GROUP);
        SchemaType prolog = add(document, "prolog", "", Kind.DECLARATION, Content.GROUP);
        prolog.xmlName = "prolog";
        for (String name : List.of("version", "encoding", "standalone")) {
            Kind kind = name.equals("encoding") ? Kind.ENCODING : Kind.ATTRIBUTE;
            SchemaType attribute = add(prolog, name, "", kind, Content.TEXT);
            attribute.xmlName = name;
            addPart(prolog, attribute, 0, 1);
        }
        addPart(document, prolog, 0, 1);
        addPart(document, element, 1, 1);
    }

    // ---- Elements and their types

    /** Declarations that are being read hold themselves: then it is the type around. */
    private SchemaType element(SchemaType parent, XSElementDeclaration element) throws SchemaException {
        SchemaType known = elements.get(element);
        if (known != null) return known;
        boolean isGlobal = element.getScope() == XSConstants.SCOPE_GLOBAL;
        SchemaType type = declare(isGlobal ? root : parent, element);
        read(type, element);
        if (!isGlobal) elements.remove(element);
        return type;
    }

    private SchemaType declare(SchemaType parent, XSElementDeclaration element) throws SchemaException {
        XSTypeDefinition definition = element.getTypeDefinition();
        SchemaType type = add(parent, element.getName(), "_element", Kind.ELEMENT, content(definition));
        name(type, element, definition);
        if (element.getNillable()) type.flags |= SchemaType.NILLABLE;
        // Readers take an empty text for the default value.
        if (element.getNillable() && element.getConstraintType() == XSConstants.VC_DEFAULT)
            type.flags |= SchemaType.NEVER_EMPTY;
        elements.put(element, type);
        return type;
    }

    private void read(SchemaType type, XSElementDeclaration element) throws SchemaException {
        if (!(element.getTypeDefinition() instanceof XSComplexTypeDefinition complex)) return;
        if (complex.getAbstract()) chosenTypes(type, complex);
        else if (complex.getAnonymous()) parts(type, complex);
        else addPart(type, typeOrOthers(complex), 1, 1);
        if (element.getNillable() && !complex.getAbstract())
            addPart(type, 0, instanceAttribute(type, "nil"), 0, 1);
    }

    private static void name(SchemaType type, XSObject component, XSTypeDefinition definition) {
        type.xmlName = component.getName();
        if (component.getNamespace() != null) {
            type.nameSpace = component.getNamespace();
            type.flags |= SchemaType.QUALIFIED;
        }
        if (definition != null && definition.getName() != null) type.schemaType = definition.getName();
        if (definition instanceof XSSimpleTypeDefinition simple) values(type, simple);
    }

    /** What the type's name does not tell. */
    private static void values(SchemaType type, XSSimpleTypeDefinition definition) {
        for (String names : List.of("QName", "NOTATION")) if (holds(definition, names)) type.schemaType = names;
        if (!(definition instanceof XSSimpleType simple)) return;
        try {
            simple.validate("", new ValidationState(), new ValidatedInfo());
        } catch (InvalidDatatypeValueException e) {
            type.flags |= SchemaType.NEVER_EMPTY;
        }
    }

    private static boolean holds(XSSimpleTypeDefinition definition, String primitive) {
        return switch (definition.getVariety()) {
            case XSSimpleTypeDefinition.VARIETY_LIST -> holds(definition.getItemType(), primitive);
            case XSSimpleTypeDefinition.VARIETY_ATOMIC -> definition.derivedFrom(
                    SCHEMA, primitive, XSConstants.DERIVATION_NONE);
            default -> false;
        };
    }

    private SchemaType complexType(XSComplexTypeDefinition definition) throws SchemaException {
        SchemaType known = complexTypes.get(definition);
        if (known != null) return known;
        SchemaType type = add(root, definition.getName(), "_type", Kind.COMPLEX_TYPE, Content.GROUP);
        name(type, definition, null);
        complexTypes.put(definition, type);
        parts(type, definition);
        return type;
    }

    /** The types that an element of this one may name with xsi:type. */
    private List<XSComplexTypeDefinition> typesInPlaceOf(XSComplexTypeDefinition base) {
        return typesInPlace.computeIfAbsent(base, this::findTypesInPlaceOf);
    }

    private List<XSComplexTypeDefinition> findTypesInPlaceOf(XSComplexTypeDefinition base) {
        List<XSComplexTypeDefinition> found = new ArrayList<>();
        XSNamedMap types = model.getComponents(XSTypeDefinition.COMPLEX_TYPE);
        for (int i = 0; i < types.getLength() && !SCHEMA.equals(base.getNamespace()); i++) {
            XSComplexTypeDefinition type = (XSComplexTypeDefinition) types.item(i);
            if (type != base && !type.getAbstract() && type.derivedFromType(base, XSConstants.DERIVATION_NONE))
                found.add(type);
        }
        return found;
    }

    /** An element of an abstract type has to name another one. */
    private void chosenTypes(SchemaType element, XSComplexTypeDefinition base) throws SchemaException {
        element.flags |= SchemaType.ABSTRACT;
        for (XSComplexTypeDefinition type : typesInPlaceOf(base)) {
            SchemaType own = complexType(type);
            if (own.subtypes.stream().noneMatch(subtype -> subtype.nameSpace.equals(INSTANCE)))
                addPart(own, 0, instanceAttribute(own, "type"), 0, 1);
            addPart(element, own, 0, 1);
        }
    }

    /** The type, or a choice of it and of those that may be named in its place. */
    private SchemaType typeOrOthers(XSComplexTypeDefinition base) throws SchemaException {
        SchemaType known = choicesOfTypes.get(base);
        if (known != null) return known;
        List<XSComplexTypeDefinition> others = typesInPlaceOf(base);
        if (others.isEmpty()) return complexType(base);
        SchemaType choice = add(root, base.getName() + "_choice", "", Kind.CHOICE, Content.GROUP);
        choicesOfTypes.put(base, choice);
        addPart(choice, complexType(base), 1, 1);
        for (XSComplexTypeDefinition other : others) {
            SchemaType named = add(choice, other.getName(), "", Kind.COMPLEX_TYPE, Content.GROUP);
            name(named, other, null);
            named.flags |= SchemaType.CHOSEN_BY_TYPE;
            addPart(named, instanceAttribute(named, "type"), 0, 1);
            addPart(named, complexType(other), 1, 1);
            addPart(choice, named, 1, 1);
        }
        return choice;
    }

    /** The attribute xsi:type is a part of what it names, xsi:nil one of its element, so that they can be written. */
    private SchemaType instanceAttribute(SchemaType type, String name) throws SchemaException {
        SchemaType attribute = add(type, "xsi:" + name, "_attribute", Kind.ATTRIBUTE, Content.TEXT);
        attribute.xmlName = name;
        attribute.nameSpace = INSTANCE;
        attribute.flags = SchemaType.QUALIFIED;
        return attribute;
    }

    // ---- The content of a complex type

    private void parts(SchemaType group, XSComplexTypeDefinition definition) throws SchemaException {
        boolean isMixed = definition.getContentType() == XSComplexTypeDefinition.CONTENTTYPE_MIXED;
        if (isMixed) {
            group.flags |= SchemaType.MIXED;
            mixed(group, definition.getParticle());
        } else if (definition.getParticle() != null) {
            children(group, definition);
        }
        // They come first, but elements keep their names.
        attributes(group, definition);
        if (definition.getContentType() == XSComplexTypeDefinition.CONTENTTYPE_SIMPLE) {
            group.flags |= SchemaType.SIMPLE_CONTENT;
            XSSimpleTypeDefinition simple = definition.getSimpleType();
            SchemaType text = add(group, "content", "_text", Kind.SIMPLE_CONTENT, content(simple));
            values(text, simple);
            addPart(group, text, 0, 1);
        }
    }

    /** What the type of a schema is derived from, where a large tree has a layer for it. */
    private XSComplexTypeDefinition sharedBase(XSComplexTypeDefinition definition) {
        boolean isExtension = definition.getDerivationMethod() == XSConstants.DERIVATION_EXTENSION;
        return isLarge && isExtension && definition.getBaseType() instanceof XSComplexTypeDefinition base ? base : null;
    }

    private void children(SchemaType group, XSComplexTypeDefinition definition) throws SchemaException {
        XSComplexTypeDefinition base = sharedBase(definition);
        XSParticle all = definition.getParticle(), inherited = base == null ? null : base.getParticle();
        List<?> parts = all.getTerm() instanceof XSModelGroup sequence ? sequence.getParticles() : List.of();
        if (inherited == null || (all != inherited && !parts.contains(inherited))) {
            particle(group, all);
            return;
        }
        SchemaType layer = inheritedElements.get(base);
        if (layer == null) {
            layer = add(root, base.getName() + "_elements", "", Kind.SEQUENCE, Content.GROUP);
            inheritedElements.put(base, layer);
            particle(layer, inherited);
        }
        addPart(group, layer, 1, 1);
        for (Object part : all == inherited ? List.of() : parts)
            if (part != inherited) particle(group, (XSParticle) part);
    }

    private void attributes(SchemaType group, XSComplexTypeDefinition definition) throws SchemaException {
        List<Object> uses = new ArrayList<>();
        for (Object use : definition.getAttributeUses()) uses.add(use);
        XSComplexTypeDefinition base = sharedBase(definition);
        int place = 0;
        if (base != null && base.getAttributeUses().getLength() > 1) {
            SchemaType layer = inheritedAttributes.get(base);
            if (layer == null) {
                layer = add(root, base.getName() + "_attributes", "", Kind.SEQUENCE, Content.GROUP);
                inheritedAttributes.put(base, layer);
                attributes(layer, base.getAttributeUses(), 0);
            }
            boolean isRequired = layer.parts.stream().anyMatch(part -> part.minimum() > 0);
            addPart(group, place++, layer, isRequired ? 1 : 0, 1);
            uses.removeAll(base.getAttributeUses());
        }
        place = attributes(group, uses, place);
        if (definition.getAttributeWildcard() != null) {
            group.flags |= SchemaType.WILDCARDS;
            SchemaType any = wildcard(group, "anyAttr", Kind.ATTRIBUTE);
            addPart(group, place, any, 0, UNBOUNDED);
        }
    }

    /** Answers the place behind them. */
    private int attributes(SchemaType group, List<?> uses, int first) throws SchemaException {
        int place = first;
        for (Object one : uses) {
            XSAttributeUse use = (XSAttributeUse) one;
            XSAttributeDeclaration attribute = use.getAttrDeclaration();
            XSSimpleTypeDefinition definitionOfValue = attribute.getTypeDefinition();
            SchemaType type =
                    add(group, attribute.getName(), "_attribute", Kind.ATTRIBUTE, content(definitionOfValue));
            name(type, attribute, definitionOfValue);
            addPart(group, place++, type, use.getRequired() ? 1 : 0, 1);
        }
        return place;
    }

    private SchemaType wildcard(SchemaType group, String name, Kind kind) throws SchemaException {
        SchemaType any = add(group, name, "", kind, Content.TEXT);
        any.xmlName = name;
        any.nameSpace = SCHEMA;
        return any;
    }

    private void particles(SchemaType type, XSModelGroup group) throws SchemaException {
        XSObjectList particles = group.getParticles();
        for (int i = 0; i < particles.getLength(); i++) particle(type, (XSParticle) particles.item(i));
    }

    private void particle(SchemaType group, XSParticle particle) throws SchemaException {
        XSTerm term = particle.getTerm();
        int minimum = particle.getMinOccurs(), maximum = maximum(particle);
        if (!particle.getMaxOccursUnbounded() && maximum == 0) return;
        if (term instanceof XSModelGroup inner) {
            Kind kind = kindOf(inner);
            boolean isPlain = kind == Kind.SEQUENCE && minimum == 1 && maximum == 1;
            if (isPlain && group.kind != Kind.CHOICE && group.kind != Kind.ALL) {
                particles(group, inner);
                return;
            }
            SchemaType layer = layer(group, kind);
            particles(layer, inner);
            if (maximum != 1) openEnds(layer);
            // Where one begins and the next one ends may be open, so there may be fewer than the schema asks for.
            if (!layer.parts.isEmpty()) addPart(group, layer, Math.min(minimum, 1), maximum);
            return;
        }
        addPart(group, withOwnName(group, part(group, term)), minimum, maximum);
    }

    /**
     * When a group repeats that may hold one element alone, twice and more, nothing tells where the next one begins:
     * the first one has all of them.
     */
    private static void openEnds(SchemaType layer) {
        boolean isAlone = layer.kind == Kind.CHOICE
                || (layer.kind == Kind.SEQUENCE
                        && layer.parts.stream().filter(part -> part.minimum() > 0).count() == 1);
        for (int i = 0; i < layer.parts.size(); i++) {
            Part part = layer.parts.get(i);
            boolean isOpen = isAlone && part.minimum() > 1 && part.minimum() < part.maximum();
            if (isOpen) layer.parts.set(i, new Part(part.type(), part.minimum(), UNBOUNDED));
            boolean isLayer = part.type().kind == Kind.CHOICE || part.type().kind == Kind.SEQUENCE;
            if (isLayer && part.type().parent == layer) openEnds(part.type());
        }
    }

    /** The parts of a group differ in their names, so a shared type may need a layer of its own there. */
    private SchemaType withOwnName(SchemaType group, SchemaType type) throws SchemaException {
        boolean isShared = type.parent != group;
        if (!isShared || (group != type && !group.knows(type.name))) return type;
        SchemaType layer = layer(group, Kind.SEQUENCE);
        addPart(layer, type, 1, 1);
        return layer;
    }

    private SchemaType layer(SchemaType group, Kind kind) throws SchemaException {
        return add(group, kind.name().toLowerCase(Locale.ROOT), "", kind, Content.GROUP);
    }

    private static Kind kindOf(XSModelGroup group) {
        return switch (group.getCompositor()) {
            case XSModelGroup.COMPOSITOR_CHOICE -> Kind.CHOICE;
            case XSModelGroup.COMPOSITOR_ALL -> Kind.ALL;
            default -> Kind.SEQUENCE;
        };
    }

    /** An element, a choice of those that may stand in its place, or any element. */
    private SchemaType part(SchemaType group, XSTerm term) throws SchemaException {
        if (term instanceof XSWildcard allowed) {
            group.flags |= SchemaType.WILDCARDS;
            SchemaType any = wildcard(group, "anyElem", Kind.ANY_ELEMENT);
            any.schemaType = nameSpaces(allowed);
            return any;
        }
        XSElementDeclaration element = (XSElementDeclaration) term;
        boolean isGlobal = element.getScope() == XSConstants.SCOPE_GLOBAL;
        XSObjectList others = isGlobal ? model.getSubstitutionGroup(element) : null;
        if (others == null || others.getLength() == 0) return element(group, element);
        SchemaType known = substitutes.get(element);
        if (known != null) return known;
        SchemaType choice = add(root, element.getName() + "_choice", "", Kind.CHOICE, Content.GROUP);
        substitutes.put(element, choice);
        if (!element.getAbstract()) addPart(choice, element(group, element), 1, 1);
        for (int i = 0; i < others.getLength(); i++) {
            XSElementDeclaration other = (XSElementDeclaration) others.item(i);
            if (!other.getAbstract()) addPart(choice, element(group, other), 1, 1);
        }
        return choice;
    }

    /** Several elements of any name may stand side by side. */
    private static String nameSpaces(XSWildcard allowed) {
        if (allowed.getConstraintType() == XSWildcard.NSCONSTRAINT_ANY) return "";
        StringBuilder all = new StringBuilder(
                allowed.getConstraintType() == XSWildcard.NSCONSTRAINT_NOT ? "## ##local" : "");
        StringList list = allowed.getNsConstraintList();
        for (int i = 0; i < list.getLength(); i++) {
            String one = list.item(i);
            all.append(all.isEmpty() ? "" : " ").append(one == null || one.isEmpty() ? "##local" : one);
        }
        return all.length() < 10_000 ? all.toString() : "";
    }

    /** Texts may stand between all elements, so these have no order here. */
    private void mixed(SchemaType group, XSParticle particle) throws SchemaException {
        SchemaType choice = layer(group, Kind.CHOICE);
        choice.flags |= SchemaType.MIXED;
        addPart(choice, add(choice, "text", "", Kind.TEXT, Content.TEXT), 1, 1);
        if (particle != null) mixedParts(choice, particle.getTerm(), new HashMap<>());
        addPart(group, choice, 0, UNBOUNDED);
    }

    private void mixedParts(SchemaType choice, XSTerm term, Map<String, SchemaType> known) throws SchemaException {
        if (term instanceof XSModelGroup inner) {
            XSObjectList particles = inner.getParticles();
            for (int i = 0; i < particles.getLength(); i++)
                mixedParts(choice, ((XSParticle) particles.item(i)).getTerm(), known);
            return;
        }
        String name = term instanceof XSWildcard allowed
                ? "* " + nameSpaces(allowed)
                : term.getNamespace() + " " + term.getName();
        if (known.containsKey(name)) return;
        SchemaType type = part(choice, term);
        known.put(name, type);
        if (!choice.has(type)) addPart(choice, withOwnName(choice, type), 1, 1);
    }

    private static int maximum(XSParticle particle) {
        return particle.getMaxOccursUnbounded() ? UNBOUNDED : particle.getMaxOccurs();
    }

    // ---- Values

    private static Content content(XSTypeDefinition definition) {
        if (!(definition instanceof XSSimpleTypeDefinition simple)) return Content.GROUP;
        if (simple.getVariety() != XSSimpleTypeDefinition.VARIETY_ATOMIC || simple.getPrimitiveType() == null)
            return Content.TEXT;
        if (simple.derivedFrom(SCHEMA, "integer", XSConstants.DERIVATION_NONE)) return Content.INTEGER;
        return switch (simple.getPrimitiveType().getName()) {
            case "decimal" -> Content.DECIMAL;
            case "date" -> Content.DATE;
            default -> Content.TEXT;
        };
    }
}
